/*
 * Pads encoded pictures with filling.
 */
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace mmd::first {

// Sizes below 17 change nothing.
void WriteFiller(std::span<std::byte> data, uint32_t size);

// Empty if `size` is below 188.
std::vector<std::byte> AppendStuffing(std::span<const std::byte> packets, uint32_t size, uint32_t pid);

}  // namespace mmd::first
