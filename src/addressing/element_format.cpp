#include "addressing/element_format.h"

#include <algorithm>
#include <iterator>

namespace mmd {
namespace {

/// Formats with consecutive codes, `first` to `last`, that store their pixels alike.
struct FormatRange {
    uint8_t first = 0;
    uint8_t last = 0;
    ElementFormat format;
};

}  // namespace

ElementFormat GetElementFormat(uint32_t code) {
    using enum ElementFormat::Packing;
    // First and last code, in the library's own numbers; bits and packing (none: a pixel is an element);
    // pixels across and down an element. 49 to 55 and 64 to 79 are compressed textures, whose elements are
    // blocks of pixels. 62 has 64 bits, as 28 to 32; nothing else is known of it.
    static constexpr FormatRange kFormats[] = {
        {1, 3, {8}},
        {5, 12, {16}},
        {13, 27, {32}},
        {28, 32, {64}},
        {34, 35, {128}},
        {37, 38, {1, PixelBits, 8, 1}},
        {39, 40, {16}},
        {41, 43, {32}},
        {44, 44, {24, ThreeComponents, 3, 1}},
        {45, 46, {48, ThreeComponents, 3, 1}},
        {47, 48, {96, ThreeComponents, 3, 1}},
        {49, 49, {64, CompressedBlock, 4, 4}},
        {50, 51, {128, CompressedBlock, 4, 4}},
        {52, 52, {64, CompressedBlock, 4, 4}},
        {53, 55, {128, CompressedBlock, 4, 4}},
        {62, 62, {64}},
        {64, 64, {128, Block, 4, 4}},
        {65, 65, {128, Block, 5, 4}},
        {66, 66, {128, Block, 5, 5}},
        {67, 67, {128, Block, 6, 5}},
        {68, 68, {128, Block, 6, 6}},
        {69, 69, {128, Block, 8, 5}},
        {70, 70, {128, Block, 8, 6}},
        {71, 71, {128, Block, 8, 8}},
        {72, 72, {128, Block, 10, 5}},
        {73, 73, {128, Block, 10, 6}},
        {74, 74, {128, Block, 10, 8}},
        {75, 75, {128, Block, 10, 10}},
        {76, 76, {128, Block, 12, 10}},
        {77, 77, {128, Block, 12, 12}},
        {78, 78, {64, Block, 4, 4}},
        {79, 79, {128, Block, 4, 4}},
    };
    const auto range = std::ranges::find_if(
        kFormats, [code](const FormatRange& entry) { return code >= entry.first && code <= entry.last; });
    return range == std::end(kFormats) ? ElementFormat{} : range->format;
}

}  // namespace mmd
