#pragma once

#include <cstdint>

namespace progpack {

// What a stage takes of the GPU, as its two resource registers want it.

/// Vector registers in steps, sixteen scalar ones, and the way of rounding.
constexpr uint32_t ResourceWord(uint32_t vectorRegisters) {
    constexpr uint32_t kRounding = 0xC0000, kSixteenScalars = 1 << 6;
    return kRounding | kSixteenScalars | ((vectorRegisters + 3) / 4 - 1);
}

/// How many user registers the GPU loads. The field has five bits; 32 has a bit of its own.
constexpr uint32_t UserRegisterWord(uint32_t count) { return count == 32 ? 0x10000000 : 2 * count; }

/// Compute programs also learn the place of their group in all three dimensions.
constexpr uint32_t ComputeLimitWord(uint32_t userRegisters) {
    return 0x980 | UserRegisterWord(userRegisters);
}

}  // namespace progpack
