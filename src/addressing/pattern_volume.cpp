#include <algorithm>
#include <string_view>

#include "addressing/pattern_pipes.h"
#include "addressing/pattern_rules.h"
#include "addressing/pattern_tables.h"

// Swizzle patterns of volumes on GPU families 143 and 146, for the modes S (standard) and D (display): which
// coordinate bits give each bit of an element's offset in a block. X and T modes are spread over pipes, the
// channels of the GPU's memory, by XORing further bits onto those that choose the pipe.

namespace mmd {
namespace {

/// The plain sequence of coordinate bits of S modes, also beyond the block, where pipes take bits from.
constexpr BitRow StandardSequence(uint32_t element) {
    constexpr std::string_view kStarts[kPatternElementSizes] = {"x0 x1 z0 y0 z1 y1", "x0 z0 y0 z1 y1",
                                                                "x0 y0 z0 y1", "x0 z0 y0", "z0 y0"};
    BitRow sequence = ParseRow(kStarts[element], element);
    ExtendRow(sequence, "xzy", 28);
    return sequence;
}

/// Patterns of S modes that aren't spread over pipes: a row for each element size.
template <size_t kBits>
constexpr PlainPatterns<kBits> PlainStandard() {
    PlainPatterns<kBits> table{};
    for (uint32_t element = 0; element < kPatternElementSizes; ++element) {
        const BitRow sequence = StandardSequence(element);
        for (size_t bit = 0; bit < kBits; ++bit) table[element][bit] = sequence[bit];
    }
    return table;
}

/// Patterns of S modes that are spread over pipes. The highest pipe bit is XORed with the two bits just above
/// the pipe bits, the one below it with the two after those, and so on, up to bit `reach` of the sequence.
template <size_t kBits>
constexpr PipePatterns<kBits> PipedStandard(size_t reach) {
    PipePatterns<kBits> table = {};
    for (uint32_t element = 0; element < kPatternElementSizes; ++element) {
        const BitRow sequence = StandardSequence(element);
        for (uint32_t i = 0; i < kPatternInterleaves; ++i) {
            const uint32_t interleave = kPatternInterleaveLog2 + i;
            for (uint32_t pipes = 0; pipes < kPatternPipeCounts; ++pipes) {
                auto& row = table[PipePatternRow(interleave, pipes, element)];
                for (size_t bit = 0; bit < kBits; ++bit) row[bit] = sequence[bit];
                const uint32_t count = std::min<uint32_t>(pipes, kBits - interleave);
                for (uint32_t k = 0; k < count; ++k) {
                    const size_t partner = interleave + count + 2 * (count - 1 - k);
                    if (partner < reach) row[interleave + k] ^= sequence[partner];
                    if (partner + 1 < reach) row[interleave + k] ^= sequence[partner + 1];
                }
            }
        }
    }
    return table;
}

/// A group of rows for each element size (1 to 16 bytes), a row for each number of pipes (1 to 64). First the
/// plain coordinate bits, lowest first, without the offset bits that choose the pipe. Each of those XORs a
/// bit of x, one of y (PipePair) and one from the second text, where "0" stands for none.
constexpr PipeListing kDisplayListing = {{
    {"x0 x1 z0 y0 y1 z1 x2 z2 y2 x3 z3 y3 x4 z4 y4 x5", ""},
    {"x0 x1 z0 y0 y1 z1 x2 z2 x3 z3 y2 x4 z4 y4 x5", "0"},
    {"x0 x1 z0 y0 y1 z1 x2 z2 z3 y2 x3 z4 y4 x5", "0 0"},
    {"x0 x1 z0 y0 y1 z1 x2 z2 z3 y2 x3 z4 y4", "0 0 0"},
    {"x0 x1 z0 y0 y1 z1 x2 z2 z3 y3 x4 z4", "0 0 y2 0"},
    {"x0 x1 z0 y0 y1 z1 x2 z2 y3 x4 z4", "0 0 y2 0 z3"},
    {"x0 x1 z0 y0 y1 z1 x2 z2 y3 x4", "0 0 y2 0 z3 z4"},

    {"x0 z0 y0 x1 z1 y1 z2 y2 x2 z3 y3 x3 z4 y4 x4", ""},
    {"x0 z0 y0 x1 z1 y1 z2 x2 z3 y2 x3 z4 y4 x4", "0"},
    {"x0 z0 y0 x1 z1 y1 z2 z3 y2 x2 z4 y3 x4", "0 0"},
    {"x0 z0 y0 x1 z1 y1 z2 y2 x2 z4 y3 x4", "0 0 z3"},
    {"x0 z0 y0 x1 z1 y1 z2 x2 z4 y3 x4", "0 0 z3 y2"},
    {"x0 z0 y0 x1 z1 y1 z2 z4 y3 x4", "0 0 z3 y2 x2"},
    {"x0 z0 y0 x1 z1 y1 z2 y3 x4", "0 0 z3 y2 x2 z4"},

    {"x0 y0 x1 z0 y1 z1 y2 x2 z2 y3 x3 z3 y4 x4", ""},
    {"x0 y0 x1 z0 y1 z1 x2 z2 y2 x3 z3 y4 x4", "0"},
    {"x0 y0 x1 z0 y1 z1 z2 y2 x2 z3 y3 x4", "0 0"},
    {"x0 y0 x1 z0 y1 z1 y2 x2 z3 y3 x4", "0 0 z2"},
    {"x0 y0 x1 z0 y1 z1 x2 z3 y3 x4", "0 0 z2 y2"},
    {"x0 y0 x1 z0 y1 z1 z3 y3 x4", "0 0 z2 y2 x2"},
    {"x0 y0 x1 z0 y1 z1 y3 x4", "0 0 z2 y2 x2 z3"},

    {"x0 y0 z0 x1 z1 y1 x2 z2 y2 x3 z3 y3 x4", ""},
    {"x0 y0 z0 x1 z1 x2 z2 y1 x3 z3 y2 x4", "0"},
    {"x0 y0 z0 x1 z1 z2 y1 x2 z3 y2 x3", "0 0"},
    {"x0 y0 z0 x1 z1 y1 x2 z3 y2 x3", "0 0 z2"},
    {"x0 y0 z0 x1 z1 x2 z3 y2 x3", "0 0 z2 y1"},
    {"x0 y0 z0 x1 z1 z3 y2 x3", "0 0 z2 y1 x2"},
    {"x0 y0 z0 x1 z1 y2 x3", "0 0 z2 y1 x2 z3"},

    {"x0 z0 y0 z1 y1 x1 z2 y2 x2 z3 y3 x3", ""},
    {"x0 z0 y0 z1 x1 z2 y1 x2 z3 y2 x3", "0"},
    {"x0 z0 y0 z1 z2 y1 x2 z3 y2 x3", "0 x1"},
    {"x0 z0 y0 z1 y1 x2 z3 y2 x3", "0 x1 z2"},
    {"x0 z0 y0 z1 x2 z3 y2 x3", "0 x1 z2 y1"},
    {"x0 z0 y0 z1 z3 y2 x3", "0 x1 z2 y1 x2"},
    {"x0 z0 y0 z1 y2 x3", "0 x1 z2 y1 x2 z3"},
}};

}  // namespace

constexpr PlainPatterns<12> kPattern4kS3D = PlainStandard<12>();
constexpr PlainPatterns<16> kPattern64kS3D = PlainStandard<16>();
constexpr PipePatterns<12> kPattern4kSX3D = PipedStandard<12>(/*reach=*/28);
constexpr PipePatterns<16> kPattern64kSX3D = PipedStandard<16>(/*reach=*/28);
constexpr PipePatterns<16> kPattern64kST3D = PipedStandard<16>(/*reach=*/16);
constexpr PipePatterns<16> kPattern64kDX3D = BuildPipePatterns(kDisplayListing);

}  // namespace mmd
