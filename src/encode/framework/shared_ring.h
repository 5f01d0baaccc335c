#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace mmd {

// Ring buffers that an engine writes and the library reads.

/// Reads `bytes`, at most the ring's size, from `offset` on: as a copy in `joined` if they wrap around.
std::span<std::byte> ReadRing(std::span<std::byte> ring, size_t offset, size_t bytes,
                              std::vector<std::byte>& joined);

/// The number of entries that the engine has ever written to a ring with `length` entries. The engine reports
/// only the index of the next one, `place`. `taken`: entries read so far, which another thread may count up.
uint64_t CountWritten(const std::atomic<uint64_t>& taken, std::atomic_ref<uint32_t> place, uint64_t length);

}  // namespace mmd
