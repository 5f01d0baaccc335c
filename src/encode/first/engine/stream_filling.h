#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace mmd::first {

void WriteFiller(std::span<std::byte> data, uint32_t size);

/// Returns a picture's packets with further ones of `pid` that contain `size` bytes of filling; else none.
std::vector<std::byte> AppendStuffing(std::span<const std::byte> packets, uint32_t size, uint32_t pid);

}  // namespace mmd::first
