#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// The constants of compute shaders, after those of the dispatch. Shaders read them from registers of 16
// bytes. Each shader has a record in one of the files ..._records.h, whose fields are at the registers that
// it reads. The library fills it in, and the simulated GPU reads it.

namespace programs {

namespace records {}

/// A number in a register of its own.
template <typename T>
/// A value that has a register to itself.
class alignas(16) Alone {
public:
    constexpr Alone(T value = {}) : value_(value) {}
    constexpr operator T() const { return value_; }

private:
    T value_;
    std::array<uint32_t, 3> unused_{};
};
using Whole = Alone<uint32_t>;
using Real = Alone<float>;

/// Registers that the shader doesn't read.
template <size_t kRegisters>
struct alignas(16) Unread {
    std::array<uint32_t, 4 * kRegisters> words{};
};

/// A picture's size, and 1 divided by it, in two registers. Pictures can be 1 high and 1 deep.
struct alignas(16) PictureSize {
    constexpr PictureSize(uint32_t across = 1, uint32_t down = 1)
        : width(across), height(down), perWidth(1 / float(across)), perHeight(1 / float(down)) {}

    uint32_t width, height, depth = 1, unused1 = 0;
    float perWidth, perHeight, perDepth = 1;
    uint32_t unused2 = 0;
};

}  // namespace programs
