#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// What compute shaders are told besides their dispatch: a block of registers of 16 bytes each. A shader's
// record has its numbers where the shader takes them from; who fills it in and the simulated GPU see nothing
// but names.

namespace programs {

namespace records {}

/// A number in a register of its own.
template <typename T>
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

/// How large a picture is, and what part of it one element is. Takes two registers.
struct alignas(16) PictureSize {
    constexpr PictureSize(uint32_t across = 1, uint32_t down = 1)
        : width(across), height(down), perWidth(1 / float(across)), perHeight(1 / float(down)) {}

    uint32_t width, height, depth = 1, unused1 = 0;
    float perWidth, perHeight, perDepth = 1;
    uint32_t unused2 = 0;
};

}  // namespace programs
