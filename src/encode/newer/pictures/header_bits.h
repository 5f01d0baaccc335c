#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace mmd {

/// Writes the syntax elements of headers one after another, the highest bit first.
class HeaderBits {
public:
    /// u(n): the lowest `count` bits of `value`, up to 32.
    void Bits(uint32_t value, uint32_t count);
    void Flag(bool value) { Bits(value, 1); }
    /// ue(v) and se(v): Exp-Golomb codes.
    void Unsigned(uint32_t value);
    void Signed(int32_t value);

    uint32_t Position() const { return position_; }
    /// Appends zeros up to a multiple of `bits`.
    void AlignTo(uint32_t bits);
    /// False if more was written than there is space for.
    bool Fits() const { return position_ <= 8 * kBytes; }
    std::span<const uint8_t> Bytes() const {
        return std::span(bytes_).first(std::min<size_t>((position_ + 7) / 8, kBytes));
    }

private:
    static constexpr size_t kBytes = 512;

    std::array<uint8_t, kBytes> bytes_{};
    uint32_t position_ = 0;  // in bits
};

}  // namespace mmd
