#include "encode/newer/pictures/header_bits.h"

#include <algorithm>
#include <bit>

namespace mmd {

/// Writes the lowest `count` bits of `value`: u(n).
void HeaderBits::Bits(uint32_t value, uint32_t count) {
    while (count > 0) {
        // Fill the current byte, as far as there are bits for it.
        const uint32_t free = 8 - position_ % 8, taken = std::min(free, count);
        const uint32_t part = value >> (count - taken) & ((1u << taken) - 1);
        if (position_ / 8 < kBytes) {
            bytes_[position_ / 8] |= static_cast<uint8_t>(part << (free - taken));
        }
        position_ += taken;
        count -= taken;
    }
}

/// Writes an Exp-Golomb code: ue(v).
void HeaderBits::Unsigned(uint32_t value) {
    // `value` + 1 in binary, with one 0 in front for each of its bits but the first.
    const uint64_t code = uint64_t{value} + 1;
    const auto width = static_cast<uint32_t>(std::bit_width(code));
    Bits(0, width - 1);
    Flag(true);
    Bits(static_cast<uint32_t>(code), width - 1);
}

/// Writes a signed Exp-Golomb code, se(v): positive values have the odd codes.
void HeaderBits::Signed(int32_t value) {
    const auto magnitude = static_cast<uint32_t>(value < 0 ? -int64_t{value} : value);
    Unsigned(value > 0 ? 2 * magnitude - 1 : 2 * magnitude);
}

void HeaderBits::AlignTo(uint32_t bits) {
    while (position_ % bits != 0) Flag(false);
}

}  // namespace mmd
