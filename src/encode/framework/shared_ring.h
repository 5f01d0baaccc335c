#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace mmd {

// Engines write into rings that the library reads.

/// Bytes from `offset` on; copied to `joined` when they go on at the ring's start. The ring has so many.
std::span<std::byte> ReadRing(std::span<std::byte> ring, size_t offset, size_t bytes,
                              std::vector<std::byte>& joined);

/// All entries that the engine has ever written, of which it tells the next one's place only. `taken` are
/// those that were taken out; another thread may count them on meanwhile.
uint64_t CountWritten(const std::atomic<uint64_t>& taken, std::atomic_ref<uint32_t> place, uint64_t length);

}  // namespace mmd
