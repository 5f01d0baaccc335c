// Conversion of image elements. The loops are written so that the compiler vectorises them: one loop for each
// word size and format.

#include "simulator/gpu/shading/element.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace sim {
namespace {

float FromSrgb(float value) {
    return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}

float ToSrgb(float value) {
    return value <= 0.0031308f ? value * 12.92f : 1.055f * std::pow(value, 1 / 2.4f) - 0.055f;
}

/// The word that contains a component, and the component's bits in it. The word is the whole element if
/// possible, as neighbouring elements can then be vectorised.
struct Field {
    uint32_t byte = 0;   // of the word, from the start of the element
    uint32_t bytes = 0;  // of the word
    uint32_t shift = 0;
    uint32_t bits = 0;
};

// Components lie one after the other from the lowest bit. In a 4-byte element of four 8-bit
// components, number 2 is {0, 4, 16, 8}: the whole word, shifted by 16. In an 8-byte element of
// four 16-bit components, it is {4, 2, 0, 16}: a word of its own that needs no shift.
Field FieldOf(const Format& format, uint32_t index) {
    uint32_t first = 0;
    for (uint32_t i = 0; i < index; ++i) first += format.bits[i];
    const uint32_t bits = format.bits[index];
    const bool isWord = format.bytes <= 4 && std::has_single_bit(format.bytes);
    if (!isWord && bits % 8 == 0 && first % 8 == 0) return {first / 8, bits / 8, 0, bits};
    return {0, format.bytes, first, bits};
}

// A shift by 32 is undefined in C++, so a full word needs a case of its own.
constexpr uint32_t MaskOf(uint32_t bits) { return bits < 32 ? (1u << bits) - 1 : ~0u; }

// Moves the sign bit to the top, and back with an arithmetic shift: 0xFF of 8 bits becomes
// 0xFF000000, then -1. `bits` must be from 1 to 32.
int32_t SignExtend(uint32_t raw, uint32_t bits) { return int32_t(raw << (32 - bits)) >> (32 - bits); }

/// Calls `run` with an integer of the word's size, so that each size gets a loop of its own.
template <typename Run>
void WithWord(uint32_t bytes, Run run) {
    if (bytes == 1) return run(uint8_t{});
    if (bytes == 2) return run(uint16_t{});
    run(uint32_t{});
}

/// The same for elements that lie one after the other: `run` also gets the bytes from one to the next.
template <typename Run>
void WithRow(const Format& format, const Field& field, Run run) {
    WithWord(field.bytes, [&](auto word) {
        // If the element is exactly one word, the step is a constant in the type, so the loop is
        // compiled for tightly packed words. Otherwise it is only known at run time.
        if (format.bytes == sizeof(word)) return run(word, std::integral_constant<size_t, sizeof(word)>());
        run(word, size_t{format.bytes});
    });
}

/// Elements anywhere in memory.
struct Scattered {
    std::span<const std::byte* const> elements;

    template <typename Convert>
    void Read(const Format&, const Field& field, float* out, Convert convert) const {
        WithWord(field.bytes, [&](auto word) {
            for (size_t i = 0; i < elements.size(); ++i) {
                // Elements needn't be aligned to the word's size, so the word is copied rather
                // than read through a cast pointer.
                std::memcpy(&word, elements[i] + field.byte, sizeof(word));
                out[i] = convert(uint32_t{word} >> field.shift & MaskOf(field.bits));
            }
        });
    }
};

/// Consecutive elements.
struct InRow {
    const std::byte* elements;
    uint32_t count;

    template <typename Convert>
    void Read(const Format& format, const Field& field, float* out, Convert convert) const {
        WithRow(format, field, [&](auto word, auto step) {
            const std::byte* const first = elements + field.byte;
            const uint32_t shift = field.shift, mask = MaskOf(field.bits), end = count;
            for (uint32_t i = 0; i < end; ++i) {
                std::memcpy(&word, first + i * step, sizeof(word));
                out[i] = convert(uint32_t{word} >> shift & mask);
            }
        });
    }
};

// Reads each word, replaces the field's bits and writes the word back, as other components can
// share it. `convert` may return more bits than the field has, such as those of a negative number:
// the mask cuts them off.
template <typename Convert>
void WriteField(const Format& format, const Field& field, const Lane& values, uint32_t count,
                std::byte* elements, Convert convert) {
    WithRow(format, field, [&](auto word, auto step) {
        std::byte* const first = elements + field.byte;
        // Bytes may alias any object, so without these local copies the compiler might have to
        // read `field` again after each store.
        const uint32_t shift = field.shift, mask = MaskOf(field.bits) << shift, end = count;
        for (uint32_t i = 0; i < end; ++i) {
            std::memcpy(&word, first + i * step, sizeof(word));
            word = static_cast<decltype(word)>((word & ~mask) | (convert(values[i]) << shift & mask));
            std::memcpy(first + i * step, &word, sizeof(word));
        }
    });
}

/// NaN becomes the lower limit.
float Clamp(float value, float low, float high) { return value >= low ? std::min(value, high) : low; }

// Drops the fraction and limits to the field's range: with 8 bits, 300 becomes 255 and -5 becomes
// 0. The upper limit of 2^32 is used because a float can't hold 2^32 - 1. It doesn't fit 32 bits,
// so the conversion goes through 64.
uint32_t ToUnsigned(float value, uint32_t bits) {
    return uint32_t(std::min<uint64_t>(uint64_t(Clamp(value, 0, 4294967296.0f)), MaskOf(bits)));
}

// With 8 bits, 200 becomes 127 and -200 becomes -128. The result is sign-extended to 32 bits, and
// `WriteField` keeps the lowest ones.
uint32_t ToSigned(float value, uint32_t bits) {
    const int64_t limit = int64_t{1} << (bits - 1);
    return uint32_t(
        std::clamp<int64_t>(int64_t(Clamp(value, -2147483648.0f, 2147483648.0f)), -limit, limit - 1));
}

}  // namespace

float FromHalf(uint16_t half) {
    const uint32_t sign = uint32_t{half} >> 15 << 31, exponent = half >> 10 & 31, fraction = half & 0x3FF;
    // Zero and subnormal numbers have no implicit leading one: they are multiples of 2^-24.
    // Negating the float also keeps the sign of a negative zero.
    if (exponent == 0) {
        const float value = float(fraction) * 0x1p-24f;
        return sign ? -value : value;
    }
    // The exponent's bias grows from 15 to 127, thus by 112: 0x3C00 has exponent 15, which becomes
    // 127, so the result is 1.0. Exponent 31 means infinity or NaN and must become 255, not 143.
    const uint32_t wide = exponent == 31 ? 255 : exponent + 112;
    return std::bit_cast<float>(sign | wide << 23 | fraction << 13);
}

uint16_t ToHalf(float value) {
    const uint32_t bits = std::bit_cast<uint32_t>(value), sign = bits >> 31 << 15;
    const float size = std::fabs(value);
    if (std::isnan(value)) return uint16_t(sign | 0x7E00);
    // 65520 is halfway between 65504, the largest finite half, and 65536. The tie goes to the even
    // side, which is infinity.
    if (size >= 65520.0f) return uint16_t(sign | 0x7C00);
    // The result counts steps of 2^-24. If it rounds up to 1024, the bits are 0x0400, which is the
    // smallest normal number and thus still right.
    if (size < 0x1p-14f) return uint16_t(sign | uint32_t(std::nearbyint(size * 0x1p24f)));
    const uint32_t rest = bits & 0x7FFFFFFF;
    // The lower 13 bits are dropped. If they are 0x1000, exactly half, the sum reaches 0x2000 and
    // carries only if the lowest kept bit is 1.
    const uint32_t rounded = rest + 0xFFF + (rest >> 13 & 1);  // to the nearest, ties to even
    // A carry out of the fraction correctly raises the exponent. Subtracting 112 changes the bias:
    // 1.0 is 0x3F800000, shifted 0x1FC00, and less 0x1C000 it is 0x3C00.
    return uint16_t(sign | ((rounded >> 13) - (112u << 10)));
}

namespace {

template <typename Elements>
void ReadFrom(const Elements& elements, const Format& format, uint32_t index, float* out) {
    const Field field = FieldOf(format, index);
    const uint32_t bits = field.bits;
    const float scale = 1.0f / float(MaskOf(bits)), signedScale = 1.0f / float(MaskOf(bits - 1));
    const auto read = [&](auto convert) { elements.Read(format, field, out, convert); };
    switch (format.number) {
        case Number::UnsignedNormalized: return read([=](uint32_t raw) { return float(raw) * scale; });
        case Number::SignedNormalized:
            // The scale for 8 bits is 1 / 127, so -128 would be a little below -1 without the
            // limit.
            return read(
                [=](uint32_t raw) { return std::max(float(SignExtend(raw, bits)) * signedScale, -1.0f); });
        case Number::UnsignedScaled:
        // Integers come out as floats too, which are exact up to 2^24; larger ones may be rounded.
        case Number::UnsignedInteger: return read([](uint32_t raw) { return float(raw); });
        case Number::SignedScaled:
        case Number::SignedInteger: return read([=](uint32_t raw) { return float(SignExtend(raw, bits)); });
        case Number::Srgb:
            return read([=](uint32_t raw) {
                const float value = float(raw) * scale;
                // Component 3 is alpha, which is stored linearly in sRGB formats.
                return index == 3 ? value : FromSrgb(value);
            });
        case Number::Float:
            return read([=](uint32_t raw) {
                return bits == 16 ? FromHalf(uint16_t(raw)) : std::bit_cast<float>(raw);
            });
    }
}

}  // namespace

void ReadComponent(const Format& format, uint32_t index, std::span<const std::byte* const> elements,
                   float* out) {
    ReadFrom(Scattered{elements}, format, index, out);
}

void ReadComponent(const Format& format, uint32_t index, const std::byte* elements, uint32_t count,
                   float* out) {
    ReadFrom(InRow{elements, count}, format, index, out);
}

void WriteComponent(const Format& format, uint32_t index, const Lane& values, uint32_t count,
                    std::byte* elements) {
    const Field field = FieldOf(format, index);
    const uint32_t bits = field.bits;
    const auto write = [&](auto convert) { WriteField(format, field, values, count, elements, convert); };
    const float scale = float(MaskOf(bits)), signedScale = float(MaskOf(bits - 1));
    switch (format.number) {
        case Number::UnsignedNormalized:
            // With more than 16 bits, the scaled value can exceed an `int32_t`: for 32 bits the
            // scale itself rounds to 2^32, which `ToUnsigned` limits to the largest number.
            if (bits > 16)
                return write([=](float v) { return ToUnsigned(Clamp(v, 0, 1) * scale + 0.5f, bits); });
            // At most 65535.5 here, so a plain 32-bit conversion is enough. Adding a half rounds
            // to the nearest: with 8 bits, 0.5 gives 127.5 + 0.5 = 128.
            return write([=](float v) { return uint32_t(int32_t(Clamp(v, 0, 1) * scale + 0.5f)); });
        case Number::SignedNormalized:
            // -1 becomes -127 with 8 bits, so -128 is never written. Adding a half would round
            // negative numbers the wrong way, as the conversion truncates towards zero; hence
            // `nearbyint`.
            return write(
                [=](float v) { return ToSigned(std::nearbyint(Clamp(v, -1, 1) * signedScale), bits); });
        case Number::UnsignedScaled:
        case Number::UnsignedInteger: return write([=](float v) { return ToUnsigned(v, bits); });
        case Number::SignedScaled:
        case Number::SignedInteger: return write([=](float v) { return ToSigned(v, bits); });
        case Number::Srgb:
            return write([=](float v) {
                const float value = Clamp(v, 0, 1);
                return ToUnsigned((index == 3 ? value : ToSrgb(value)) * scale + 0.5f, bits);
            });
        case Number::Float:
            return write([=](float v) { return bits == 16 ? ToHalf(v) : std::bit_cast<uint32_t>(v); });
    }
}

}  // namespace sim
