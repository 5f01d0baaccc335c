/*
 * Turns the format codes of image descriptors and colour-target registers into a `Format`, or into
 * nothing if a code is unknown. The three public functions differ in how they find the kind of
 * number, and all end in `Combine`, which looks up the layout. A unified code is first split into
 * a layout code and a number with `kUnified`. No fault is reported here, so callers must check for
 * an empty result.
 */
#include "simulator/gpu/views/format.h"

#include <algorithm>

namespace sim {
namespace {

/// The code of a memory layout, the size of its elements in bytes, and the bits of each component.
struct Layout {
    uint8_t code;
    uint8_t bytes;
    std::array<uint8_t, 4> bits;
};

// Components that a row leaves out are 0 bits, which `Format` defines as absent: code 16 has three
// components.
constexpr Layout kLayouts[] = {
    {1, 1, {8}},
    {2, 2, {16}},
    {3, 2, {8, 8}},
    {4, 4, {32}},
    {5, 4, {16, 16}},
    {9, 4, {10, 10, 10, 2}},
    {10, 4, {8, 8, 8, 8}},
    {11, 8, {32, 32}},
    {12, 8, {16, 16, 16, 16}},
    {13, 12, {32, 32, 32}},  // vertices only
    {14, 16, {32, 32, 32, 32}},
    {16, 2, {5, 6, 5}},
    {17, 2, {5, 5, 5, 1}},
    {61, 1, {8}},  // luma and chroma of a tiled picture
    {62, 2, {8, 8}},
};

std::optional<Format> Combine(uint32_t dataFormat, Number number) {
    const auto layout = std::ranges::find(kLayouts, dataFormat, &Layout::code);
    constexpr uint8_t kShortestFloat = 16;
    // Looking at the first component is enough: where it has 16 bits or more, the others present
    // are as wide. So code 5 may be a float, but codes 9 and 10 may not.
    if (layout == std::end(kLayouts) || (number == Number::Float && layout->bits[0] < kShortestFloat))
        return std::nullopt;
    return Format{layout->bytes, layout->bits, number};
}

/// Unified codes from `first` to `last` have the same layout. Their numbers are of consecutive kinds, from
/// `number` on.
struct UnifiedRange {
    uint8_t first;
    uint8_t last;
    uint8_t dataFormat;
    Number number;
};

// The ranges don't overlap, so the order of the rows doesn't matter. Codes in no range, such as
// 30, have no format.
constexpr UnifiedRange kUnified[] = {
    {1, 6, 1, Number::UnsignedNormalized},
    {7, 12, 2, Number::UnsignedNormalized},
    {13, 13, 2, Number::Float},
    {14, 19, 3, Number::UnsignedNormalized},
    {20, 21, 4, Number::UnsignedInteger},
    {22, 22, 4, Number::Float},
    {23, 28, 5, Number::UnsignedNormalized},
    {29, 29, 5, Number::Float},
    {50, 55, 9, Number::UnsignedNormalized},
    {56, 60, 10, Number::UnsignedNormalized},
    {62, 63, 11, Number::UnsignedInteger},
    {64, 64, 11, Number::Float},
    {65, 70, 12, Number::UnsignedNormalized},
    {71, 71, 12, Number::Float},
    {72, 73, 13, Number::UnsignedInteger},
    {74, 74, 13, Number::Float},
    {75, 76, 14, Number::UnsignedInteger},
    {77, 77, 14, Number::Float},
    {128, 128, 1, Number::Srgb},
    {129, 129, 3, Number::Srgb},
    {133, 133, 16, Number::UnsignedNormalized},
    {134, 134, 17, Number::UnsignedNormalized},
};

}  // namespace

std::optional<Format> FormatFromCodes(uint32_t dataFormat, uint32_t numberFormat) {
    if (numberFormat == 9) return Combine(dataFormat, Number::Srgb);
    // Codes 0 to 5 and 7 equal the values of `Number`. 6 would become `Srgb` in the cast, but
    // descriptors use 9 for that.
    if (numberFormat > 7 || numberFormat == 6) return std::nullopt;
    return Combine(dataFormat, Number(numberFormat));
}

std::optional<Format> FormatFromUnifiedCode(uint32_t code) {
    const auto range =
        std::ranges::find_if(kUnified, [&](const auto& r) { return code >= r.first && code <= r.last; });
    if (range == std::end(kUnified)) return std::nullopt;
    // Code 17 is in the range from 14 on: 0 + 17 - 14 = 3, so layout 3 with `SignedScaled`.
    return Combine(range->dataFormat, Number(uint32_t(range->number) + code - range->first));
}

std::optional<Format> TargetFormatFromCodes(uint32_t dataFormat, uint32_t number) {
    // The mask keeps the cast within the eight values of `Number`. Unlike in descriptors, 6 means
    // `Srgb` here.
    return Combine(dataFormat, Number(number & 7));
}

}  // namespace sim
