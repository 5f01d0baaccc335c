#include <gtest/gtest.h>
#include <span>
#include <string_view>

#include "addressing/bit_row.h"
#include "addressing/pattern_tables.h"
#include "addressing/swizzled_fixture.h"

namespace mmd::swizzled_patterns_test {
namespace {

// These GPUs cut surfaces into blocks, and a swizzle mode says how the elements of a block are scattered:
// each bit of an element's offset is the XOR of some bits of its coordinates. Blocks may also be spread over
// the parallel parts of GPU memory, its pipes (channels) and their banks. A GPU's `config` has the number of
// each, as base-2 logarithms.
//
// The name of a mode has the size of its blocks and the order of elements in them: `kMode64kSX` has 64 KiB in
// standard order (S). Z is for depth, D for displays, and R for render targets or rotated displays. Modes
// with X are spread over pipes and banks, and those with T are, too, but only within each block.

/// A pattern with the bits of an element's address: "x3^y3" is the XOR of bit 3 of both coordinates, and 0 a
/// bit of a byte in the element. Tables for modes without X and T have a row for the logarithm of each
/// element size. `PipePatternRow` gets three logarithms: of the interleave in bytes, the number of pipes, and
/// the element's size in bytes. The last one of `MetaPatternRow` is the mask's size in bytes, or the number
/// of fragments.
struct KnownRow {
    std::string_view name;  // of the swizzle mode
    std::span<const uint64_t> row;
    std::string_view text;  // the expected bits, the lowest first
};

TEST(SwizzlePatterns, HaveTheKnownAddressBitsInEachMode) {
    const KnownRow known[] = {
        {"64kS", kPattern64kS[0], "x0 x1 x2 x3 y0 y1 y2 y3 y4 x4 y5 x5 y6 x6 y7 x7"},
        {"64kD", kPattern64kD[3], "0 0 0 x0 y0 x1 x2 y1 y2 x3 y3 x4 y4 x5 y5 x6"},
        {"4kSX", kPattern4kSX[PipePatternRow(8, 3, 0)],
         "x0 x1 x2 x3 y0 y1 y2 y3 x6^y4^z2 x4^y6^z1 x5^y5^z0 x5"},
        // The GPU has 32 pipes, but blocks of 4 KiB have only four bits above the interleave to choose one.
        {"4kSX beyond its block", kPattern4kSX[PipePatternRow(8, 5, 0)],
         "x0 x1 x2 x3 y0 y1 y2 y3 x7^y4^z3 x4^y7^z2 x6^y5^z1 x5^y6^z0"},
        {"4kDX", kPattern4kDX[PipePatternRow(8, 4, 1)],
         "0 x0 x1 x2 y0 y1 y2 x3 x7^y3^z3 x4^y6^z2 x6^y4^z1 x5^y5^z0"},
        {"64kSX", kPattern64kSX[PipePatternRow(10, 6, 0)],
         "x0 x1 x2 x3 y0 y1 y2 y3 y4 x4 x10^y5^z5 x5^y10^z4 x9^y6^z3 x6^y9^z2 x8^y7^z1 x7^y8^z0"},
        {"64kDX", kPattern64kDX[PipePatternRow(8, 1, 4)],
         "0 0 0 0 x0 y0 x1 y1 x2^y2^z0 x2 y3 x3 y4 x4 y5 x5"},
        {"64kST", kPattern64kST[PipePatternRow(8, 5, 0)],
         "x0 x1 x2 x3 y0 y1 y2 y3 y4 x4 x7^y5 x5^y7 x6^y6 x6 y7 x7"},
        // T modes only XOR bits of the block itself, and here just one pair is left for that.
        {"64kST, one bit left", kPattern64kST[PipePatternRow(9, 6, 0)],
         "x0 x1 x2 x3 y0 y1 y2 y3 y4 x4 y5 x5 y6 x6 x7^y7 x7"},
        {"64kDT", kPattern64kDT[PipePatternRow(8, 4, 3)],
         "0 0 0 x0 y0 x1 x2 y1 x6^y2 x3^y5 x5^y3 x4^y4 y4 x5 y5 x6"},

        // The first index is the logarithm of a pixel's fragments. "s0" is bit 0 of the fragment's number.
        {"64kRX", kPattern64kRX[0][PipePatternRow(10, 6, 4)],
         "0 0 0 0 x0 y0 x1 y1 y3 x4 x3^y3^z3 x4^y4^z2 x8^y5^z1 x5^y8^z0 x7^y2^y6 x2^x6^y7"},
        {"64kRX, 2 fragments", kPattern64kRX[1][PipePatternRow(8, 2, 3)],
         "0 0 0 x0 y0 x1 x2 y1 x3^y3^z1 x4^y4^z0 y2 x3 y4 x5 y5 s0"},
        {"64kRX, 8 fragments", kPattern64kRX[3][PipePatternRow(9, 3, 2)],
         "0 0 x0 x1 y0 y1 y2 x2 x3 x3^y3^z2 x4^y4^z1 x5^y5^z0 y4 s0 s1 s2"},
        {"64kZX", kPattern64kZX[0][PipePatternRow(10, 3, 0)],
         "x0 y0 x1 y1 x2 y2 x3 y4 x5 y6 x3^y3^z2 x4^y4^z1 x5^y5^z0 x6 y7 x7"},
        {"64kZX, 2 fragments", kPattern64kZX[1][PipePatternRow(9, 1, 4)],
         "0 0 0 0 s0 x0 y0 x1 x2 x3^y3^z0 y2 x3 y4 x4 y5 y1"},
        {"64kZX, 4 fragments", kPattern64kZX[2][PipePatternRow(8, 5, 0)],
         "s0 s1 x0 y0 x1 y1 x2 y2 x3^y3^z3 x4^y4^z2 x7^y5^z1 x5^y7^z0 x6^y6^z4 x3 y4 x6"},
        {"64kZX, 8 fragments", kPattern64kZX[3][PipePatternRow(8, 6, 4)],
         "0 0 0 0 s0 s1 s2 x0 x3^y3^z1 x4^y4^z0 x8^y0^y5 x1^x5^y8 x7^y2^y6 x2^x6^y7 x3 y1"},

        // Volumes.
        {"4kS3D", kPattern4kS3D[4], "0 0 0 0 z0 y0 x0 z1 y1 x1 z2 y2"},
        {"4kSX3D", kPattern4kSX3D[PipePatternRow(8, 6, 0)],
         "x0 x1 z0 y0 z1 y1 x2 z2 x6^y2^z6 x3^y5^z5 x5^y4^z3 x4^y3^z4"},
        {"64kSX3D", kPattern64kSX3D[PipePatternRow(10, 6, 0)],
         "x0 x1 z0 y0 z1 y1 x2 z2 y2 x3 x9^y8^z3 x8^y3^z8 x4^y7^z7 x7^y6^z4 x6^y4^z6 x5^y5^z5"},
        {"64kST3D", kPattern64kST3D[PipePatternRow(8, 6, 0)],
         "x0 x1 z0 y0 z1 y1 x2 z2 y2 x3 z3 y3 x4 x5^y4^z4 y4 x5"},
        {"64kDX3D", kPattern64kDX3D[PipePatternRow(10, 6, 4)],
         "0 0 0 0 x0 z0 y0 z1 y2 x3 x3^y3 x1^x4^y4 x8^y5^z2 x5^y1^y8 x2^x7^y6 x6^y7^z3"},

        // Metadata, in units of four bits.
        {"mask metadata", kPatternMaskMeta[MetaPatternRow(8, 6, 3)],
         "x3 y4 x7 y7 x8 y8 x9 y9 x10 x3^y3^z4 x4^y4^z3 x8^y5^z2 x5^y8^z1 x7^y6 x6^y7^z0 0 0"},
        {"depth metadata", kPatternDepthMeta[MetaPatternRow(9, 2, 1)],
         "0 0 0 x3 y4 x5 y5 x6 y6 x7 x3^y3^z1 x4^y4^z0 y7 x8 0 0 0 0"},
        {"depth metadata, 8 fragments", kPatternDepthMeta[MetaPatternRow(10, 6, 3)],
         "0 0 0 x3 y4 x7 y7 x8 y8 x9 y9 x3^y3^z2 x4^y4^z1 x8^y5^z0 x5^y8 x7^y6 x6^y7 x10"},
        {"compression metadata", kPatternCompressionMeta[PipePatternRow(8, 5, 4)],
         "0 x2 x3 y4 y6 x7 y7 y2 x8 x3^y3^z3 x4^y4^z2 x7^y5^z1 x5^y7^z0 x6^y2^y6 0 0 0"},
        {"compression metadata, 64 pipes", kPatternCompressionMeta[PipePatternRow(10, 6, 4)],
         "0 x3 y4 x7 y7 x8 y8 x2 y2 x9 y9 x3^y3^z3 x4^y4^z2 x8^y5^z1 x5^y8^z0 x7^y2^y6 x2^x6^y7"},
        {"unaligned compression metadata", kPatternCompressionMetaUnaligned[/*pipesLog2=*/2][0],
         "0 x3^y3 x4^y4 x5 y5 x6 y6 x7 y7 x8 y8 x9 y9 0 0 0 0"},
    };
    for (const KnownRow& entry : known) EXPECT_EQ(RowText(entry.row), entry.text) << entry.name;
}

TEST(SwizzlePatterns, SpreadNothingOverPipesOnGpusWithASinglePipe) {
    for (uint32_t interleave = 8; interleave < 11; ++interleave) {
        for (uint32_t element = 0; element < kPatternElementSizes; ++element) {
            const size_t row = PipePatternRow(interleave, /*pipesLog2=*/0, element);
            EXPECT_EQ(kPattern4kSX[row], kPattern4kS[element]);
            EXPECT_EQ(kPattern64kDX[row], kPattern64kD[element]);
            EXPECT_EQ(kPattern64kST[row], kPattern64kS[element]);
            EXPECT_EQ(kPattern64kSX3D[row], kPattern64kS3D[element]);
            // R and Z have no patterns without X. With a single pipe, the interleave mustn't matter: all rows
            // equal those of the smallest one, with which the tables begin. Tested are four and two
            // fragments.
            EXPECT_EQ(kPattern64kRX[2][row], kPattern64kRX[2][element]);
            EXPECT_EQ(kPattern64kZX[1][row], kPattern64kZX[1][element]);
        }
    }
}

}  // namespace
}  // namespace mmd::swizzled_patterns_test
