#include <algorithm>
#include <string_view>

#include "addressing/pattern_pipes.h"
#include "addressing/pattern_rules.h"
#include "addressing/pattern_tables.h"

// Where families 143 and 146 put metadata, with which they compress and clear surfaces. Rows say which
// coordinate bits give each offset bit in a block, in units of four bits: bits that choose the pipe (memory
// channel) begin one later than in bytes. Each XORs a bit of x, one of y and a third (PipeEquations).

namespace mmd {
namespace {

// The coordinate bits of all metadata rows that aren't in the equations of pipes, for 1 to 64 pipes.
constexpr std::string_view kPlainBits[kPatternPipeCounts] = {
    "x3 y3 x4 y4 x5 y5 x6 y6 x7 y7 x8 y8 x9 y9",  //
    "x3 y4 x4 x5 y5 x6 y6 x7 y7 x8 y8 x9 y9",     //
    "x3 y4 x5 y5 x6 y6 x7 y7 x8 y8 x9 y9",        //
    "x3 y4 y5 x6 y6 x7 y7 x8 y8 x9 y9 x10",       //
    "x3 y4 x6 y6 x7 y7 x8 y8 x9 y9 x10 y10",      //
    "x3 y4 y6 x7 y7 x8 y8 x9 y9 x10 y10 x11",     //
    "x3 y4 x7 y7 x8 y8 x9 y9 x10 y10 x11 y11",
};

/// The lowest `count` bits of the slice's number, the highest first.
constexpr BitRow SliceBits(uint32_t count) {
    BitRow row;
    while (count > 0) row.Append(CoordBit(Axis::Z, --count));
    return row;
}

/// The length of a row whose block reaches over all pipes, and has at least 4 KiB. It is 17 at most, for 64
/// pipes with an interleave of 1 KiB, so tables have rows of 17 bits.
constexpr size_t PipeSpan(uint32_t interleave, uint32_t pipes) {
    return std::max<size_t>(13, interleave + pipes + 1);
}

/// A table with the row that `build` makes for each pipe interleave, number of pipes, and size.
template <size_t kBits, typename BuildRow>
constexpr MetaPatterns<kBits> ForEachConfig(BuildRow build) {
    MetaPatterns<kBits> table{};
    for (uint32_t i = 0; i < kPatternInterleaves; ++i) {
        for (uint32_t pipes = 0; pipes < kPatternPipeCounts; ++pipes) {
            for (uint32_t size = 0; size < kMetaPatternSizes; ++size) {
                const uint32_t interleave = kPatternInterleaveLog2 + i;
                table[MetaPatternRow(interleave, pipes, size)] = build(interleave, pipes, size);
            }
        }
    }
    return table;
}

/// The row for mask metadata, with entries of four bits. The fragment mask has 2^size bytes for each pixel.
/// With 64 pipes and 8 bytes, one of the pipe equations has no third bit.
constexpr auto MaskRow(uint32_t interleave, uint32_t pipes, uint32_t size) {
    const BitRow thirdBits = pipes == 6 && size == 3 ? ParseRow("z4 z3 z2 z1 0 z0") : SliceBits(pipes);
    return PlacePipes<17>(ParseRow(kPlainBits[pipes]), PipeEquations(pipes, thirdBits), /*leading=*/0,
                          /*start=*/interleave + 1, PipeSpan(interleave, pipes));
}

/// The row for depth metadata, with entries of four bytes: 3 address bits lie inside one. A block has 2 KiB
/// on each pipe, and at least 4 KiB. Many fragments leave out slice bits.
constexpr auto DepthRow(uint32_t interleave, uint32_t pipes, uint32_t fragmentsLog2) {
    const BitRow equations = PipeEquations(pipes, SliceBits(std::min(pipes, 6 - fragmentsLog2)));
    return PlacePipes<18>(ParseRow(kPlainBits[pipes]), equations, /*leading=*/3, /*start=*/interleave + 1,
                          std::max<size_t>(13, pipes + 12));
}

/// The row for compression metadata, for elements of 2^element bytes. A byte describes 256 bytes of data: 8 x
/// 8 elements of four bytes, whose row has the common bits. For 16 x 16 or 16 x 8 smaller elements, the first
/// two or one of these are left out; for 8 x 4 or 4 x 4 larger ones, y2 or both x2 and y2 come before them.
constexpr auto CompressionRow(uint32_t interleave, uint32_t pipes, uint32_t element) {
    BitRow thirdBits = SliceBits(pipes);
    std::string_view first = element == 3 ? "y2" : element == 4 ? "x2 y2" : "";
    std::string_view afterSix;  // bits that follow the first six, as a pipe equation has them, too
    if (element == 3 && pipes == 6) {
        thirdBits = ParseRow("z4 z3 z2 z1 y2 z0");
        first = "", afterSix = "y2";
    } else if (element == 4 && pipes == 5) {
        thirdBits = ParseRow("z3 z2 z1 z0 y2");
        first = "x2", afterSix = "y2";
    } else if (element == 4 && pipes == 6) {
        thirdBits = ParseRow("z3 z2 z1 z0 y2 x2");
        first = "", afterSix = "x2 y2";
    }

    BitRow plain = ParseRow(first);
    const BitRow common = ParseRow(kPlainBits[pipes]);
    for (size_t i = element < 2 ? 2 - element : 0; i < common.size(); ++i) {
        if (plain.size() == 6) {
            for (const uint64_t set : ParseRow(afterSix)) plain.Append(set);
        }
        plain.Append(common[i]);
    }
    return PlacePipes<17>(plain, PipeEquations(pipes, thirdBits), /*leading=*/1, /*start=*/interleave + 1,
                          PipeSpan(interleave, pipes));
}

/// Rows of 17 bits, the most that PipeSpan returns, for each pipe configuration and element size.
constexpr PipePatterns<17> CompressionPatterns() {
    PipePatterns<17> table{};
    for (uint32_t i = 0; i < kPatternInterleaves; ++i) {
        for (uint32_t pipes = 0; pipes < kPatternPipeCounts; ++pipes) {
            for (uint32_t element = 0; element < kPatternElementSizes; ++element) {
                const uint32_t interleave = kPatternInterleaveLog2 + i;
                table[PipePatternRow(interleave, pipes, element)] =
                    CompressionRow(interleave, pipes, element);
            }
        }
    }
    return table;
}

/// The row for compression metadata that ignores pipes, in blocks of 4 KiB. `pipes` is 0, 1 or 2 for GPUs
/// with 1, 2 or more pipes. A byte describes 256 bytes of data, so the row starts with the first coordinate
/// bits outside these: x4 and y4 for 16 x 16 elements of one byte, x2 and y2 for 4 x 4 of 16 bytes. With
/// several pipes, 256 bytes of small elements are no rectangle: only XORs such as x3^y3 are the same in all.
constexpr std::array<uint64_t, 17> UnalignedCompressionRow(uint32_t pipes, uint32_t element) {
    constexpr std::string_view kStarts[kPatternElementSizes] = {"x4 y4", "y3 x4 y4", "x3 y3 x4 y4",
                                                                "y2 x3 y3 x4 y4", "x2 y2 x3 y3 x4 y4"};
    const uint64_t pair3 = PipePair(1, 0), pair4 = PipePair(2, 1);  // x3 ^ y3, x4 ^ y4
    BitRow sets = ParseRow(kStarts[element]);
    if (element == 0 && pipes > 0) {
        sets[0] = pair3;
        sets[1] = pipes == 1 ? CoordBit(Axis::X, 4) : pair4;
    } else if (element == 1 && pipes > 0) {
        sets[0] = pair3;
    }
    for (const uint64_t set : ParseRow("x5 y5 x6 y6 x7 y7 x8 y8 x9 y9")) sets.Append(set);
    return PlacePipes<17>(sets, /*pipes=*/{}, /*leading=*/1, /*start=*/0, /*length=*/13);
}

/// A table for GPUs with 1, 2 and more pipes each, which has a row for each element size.
constexpr std::array<PlainPatterns<17>, 3> UnalignedCompressionPatterns() {
    std::array<PlainPatterns<17>, 3> tables{};
    for (uint32_t pipes = 0; pipes < tables.size(); ++pipes) {
        for (uint32_t element = 0; element < kPatternElementSizes; ++element) {
            tables[pipes][element] = UnalignedCompressionRow(pipes, element);
        }
    }
    return tables;
}

}  // namespace

constexpr MetaPatterns<18> kPatternDepthMeta = ForEachConfig<18>(DepthRow);
constexpr MetaPatterns<17> kPatternMaskMeta = ForEachConfig<17>(MaskRow);
constexpr PipePatterns<17> kPatternCompressionMeta = CompressionPatterns();
constexpr std::array<PlainPatterns<17>, 3> kPatternCompressionMetaUnaligned = UnalignedCompressionPatterns();

}  // namespace mmd
