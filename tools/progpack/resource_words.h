#pragma once

#include <cstdint>

namespace progpack {

// Values of the two registers that tell the GPU what resources a shader stage needs.

/// The first register: the number of vector registers in units of four, 16 scalar registers, and the
/// floating-point mode.
constexpr uint32_t ResourceWord(uint32_t vectorRegisters) {
    constexpr uint32_t kRounding = 0xC0000, kSixteenScalars = 1 << 6;
    return kRounding | kSixteenScalars | ((vectorRegisters + 3) / 4 - 1);
}

/// The second register: how many user registers the GPU loads. The field has five bits; for 32 there is a
/// separate bit.
constexpr uint32_t UserRegisterWord(uint32_t count) { return count == 32 ? 0x10000000 : 2 * count; }

/// The second register of a compute shader, which also gets the indices of its group and thread.
constexpr uint32_t ComputeLimitWord(uint32_t userRegisters) {
    return 0x980 | UserRegisterWord(userRegisters);
}

}  // namespace progpack
