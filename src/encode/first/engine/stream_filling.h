#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace mmd::first {

/// Rate control has a stream filled up with a unit that decoders skip: the last `size` bytes become one.
void WriteFiller(std::span<std::byte> data, uint32_t size);

/// The packets of a picture with packets behind them that carry `size` bytes of filling. Empty when that is
/// too little for a packet.
std::vector<std::byte> AppendStuffing(std::span<const std::byte> packets, uint32_t size, uint32_t pid);

}  // namespace mmd::first
