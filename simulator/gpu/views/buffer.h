#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>

#include "simulator/gpu/work.h"

namespace sim {

/// A range of GPU memory that a program accesses by offset.
struct Buffer {
    std::span<std::byte> memory{};  // empty when the buffer covers all memory
    uint64_t address = 0;
    uint32_t stride = 0;           // bytes from one record to the next; 0: offsets count bytes
    bool coversAllMemory = false;  // offsets are GPU addresses
};

inline std::span<uint32_t> WordsOf(const Buffer& buffer) {
    return {reinterpret_cast<uint32_t*>(buffer.memory.data()), buffer.memory.size() / sizeof(uint32_t)};
}

/// The value at the start of the buffer; zeros if the buffer is too short.
template <typename T>
T FirstOf(const Buffer& buffer) {
    T first{};
    if (buffer.memory.size() >= sizeof(T)) std::memcpy(&first, buffer.memory.data(), sizeof(T));
    return first;
}

/// Reads a buffer descriptor of four dwords. Returns nothing, with a fault, if it is invalid. The buffer ends
/// with its last record or with its allocation, whichever comes first.
std::optional<Buffer> ReadBuffer(const Work& work, std::span<const uint32_t, 4> descriptor);

}  // namespace sim
