#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace mmd::first {

/// Turns the last `size` bytes of `data` into a filler data NAL unit. Rate control keeps a constant rate so.
void WriteFiller(std::span<std::byte> data, uint32_t size);

/// Returns a picture's transport packets with further ones of `pid` that contain `size` bytes of filling.
/// Empty if that is less than a packet.
std::vector<std::byte> AppendStuffing(std::span<const std::byte> packets, uint32_t size, uint32_t pid);

}  // namespace mmd::first
