#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace mmd {

/// The fields of stream headers, one behind the other, the highest bit first.
class HeaderBits {
public:
    /// Up to 32 bits.
    void Bits(uint32_t value, uint32_t count);
    void Flag(bool value) { Bits(value, 1); }
    /// Exp-Golomb codes.
    void Unsigned(uint32_t value);
    void Signed(int32_t value);

    uint32_t Position() const { return position_; }
    /// Zeros up to a multiple of so many bits.
    void AlignTo(uint32_t bits);
    /// False when there was more than fits.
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
