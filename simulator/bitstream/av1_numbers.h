#pragma once

#include <bit>
#include <cstdint>
#include <type_traits>

namespace sim::av1 {

// Codes of numbers in AV1 headers: su(n), ns(n), and numbers near an expected one. Each function both reads
// and writes: `coder` is a `FieldReader` or a `FieldWriter` (`fields.h`).

/// tile_log2: the smallest n for which block << n is at least `target`.
inline uint32_t Log2Up(uint32_t block, uint32_t target) {
    uint32_t log2 = 0;
    while (block << log2 < target) ++log2;
    return log2;
}

/// su(n): two's complement of `bits` bits.
void Signed(auto& coder, int32_t& value, uint32_t bits) {
    uint32_t code = static_cast<uint32_t>(value) & ((1u << bits) - 1);
    coder.Bits(code, bits);
    value = static_cast<int32_t>(code << (32 - bits)) >> (32 - bits);
}

/// ns(n): a number below `count`. Small ones take one bit less.
void Below(auto& coder, uint32_t& value, uint32_t count) {
    const auto width = static_cast<uint32_t>(std::bit_width(count));
    const uint32_t shorter = (1u << width) - count;
    if constexpr (std::remove_reference_t<decltype(coder)>::kWrites) {
        uint32_t code = value < shorter ? value : value + shorter;
        coder.Bits(code, value < shorter ? width - 1 : width);
    } else {
        coder.Bits(value, width - 1);
        if (value < shorter) return;
        bool low = false;
        coder.Flag(low);
        value = (value << 1) - shorter + low;
    }
}

/// A number below `count` that takes the fewer bits the nearer it is to `expected`.
void Near(auto& coder, uint32_t& value, uint32_t count, uint32_t expected) {
    constexpr bool kWrites = std::remove_reference_t<decltype(coder)>::kWrites;
    const bool mirrored = expected << 1 > count;
    const uint32_t centre = mirrored ? count - 1 - expected : expected;
    uint32_t distance = 0;
    if constexpr (kWrites) {
        const uint32_t place = mirrored ? count - 1 - value : value;
        distance = place > 2 * centre ? place
                   : place >= centre  ? 2 * (place - centre)
                                      : 2 * (centre - place) - 1;
    }
    uint32_t base = 0;
    for (uint32_t i = 0;; ++i) {
        const uint32_t bits = i == 0 ? 3 : 2 + i, step = 1u << bits;
        if (count <= base + 3 * step) {
            uint32_t rest = distance - base;
            Below(coder, rest, count - base);
            distance = rest + base;
            break;
        }
        bool more = distance >= base + step;
        coder.Flag(more);
        if (!more) {
            uint32_t rest = distance - base;
            coder.Bits(rest, bits);
            distance = rest + base;
            break;
        }
        base += step;
    }
    if constexpr (!kWrites) {
        const uint32_t place = distance > 2 * centre ? distance
                               : distance & 1        ? centre - (distance + 1) / 2
                                                     : centre + distance / 2;
        value = mirrored ? count - 1 - place : place;
    }
}

}  // namespace sim::av1
