#include "addressing/pattern_pipes.h"
#include "addressing/pattern_tables.h"

// Patterns of depth surfaces (Z) on GPU families 143 and 146: blocks of 64 KiB, spread (X) over pipes, the
// channels of the GPU's memory. Each number of fragments, the values stored for a pixel, has a listing.
//
// Listings have a group of rows for each element size (1 to 16 bytes), a row for each number of pipes (1 to
// 64). A row's first text names the coordinate bits that give an element's offset, lowest first (s: of the
// fragment), but leaves out the offset bits that choose the pipe. Each of those is the XOR of three
// coordinate bits: one of x and one of y, the same in all listings, and one from the row's second text. The
// x and y bits are x3^y3, x4^y4 and, from 8 pipes on, others that depend on the number of pipes:
//     8: x5^y5    16: x6^y5 x5^y6    32: x7^y5 x5^y7 x6^y6    64: x8^y5 x5^y8 x7^y6 x6^y7
//
// Example: 1-byte elements, 4 pipes, each with 256 bytes in turn. The third row gives offset bits 0 to 7 (up
// to y4) and, from y5 on, those from 10 on. Between them, bit 8 is x3 ^ y3 ^ z1, and bit 9 is x4 ^ y4 ^ z0.

namespace mmd {
namespace {

constexpr PipeListing kZxOneFragment = {{
    {"x0 y0 x1 y1 x2 y2 x3 y3 y4 x4 y5 x5 y6 x6 y7 x7", ""},
    {"x0 y0 x1 y1 x2 y2 x3 y4 x4 y5 x5 y6 x6 y7 x7", "z0"},
    {"x0 y0 x1 y1 x2 y2 x3 y4 y5 x5 y6 x6 y7 x7", "z1 z0"},
    {"x0 y0 x1 y1 x2 y2 x3 y4 x5 y6 x6 y7 x7", "z2 z1 z0"},
    {"x0 y0 x1 y1 x2 y2 x3 y4 y6 x6 y7 x7", "z3 z2 z1 z0"},
    {"x0 y0 x1 y1 x2 y2 x3 y4 x6 y7 x7", "z4 z3 z2 z1 z0"},
    {"x0 y0 x1 y1 x2 y2 x3 y4 y7 x7", "z5 z4 z3 z2 z1 z0"},

    {"x0 y0 x1 y1 x2 y2 x3 y3 x4 y4 x5 y5 x6 y6 x7", ""},
    {"x0 y0 x1 y1 x2 y2 x3 x4 y4 x5 y5 x6 y6 x7", "z0"},
    {"x0 y0 x1 y1 x2 y2 x3 y4 x5 y5 x6 y6 x7", "z1 z0"},
    {"x0 y0 x1 y1 x2 y2 x3 x4 y5 x6 y6 x7", "z2 z1 z0"},
    {"x0 y0 x1 y1 x2 y2 x3 y4 x6 y6 x7", "z3 z2 z1 z0"},
    {"x0 y0 x1 y1 x2 y2 x3 x4 y6 x7", "z4 z3 z2 z1 z0"},
    {"x0 y0 x1 y1 x2 y2 x3 y4 x7", "z5 z4 z3 z2 z1 z0"},

    {"x0 y0 x1 y1 x2 y2 y3 x3 y4 x4 y5 x5 y6 x6", ""},
    {"x0 y0 x1 y1 x2 y2 x3 y4 x4 y5 x5 y6 x6", "z0"},
    {"x0 y0 x1 y1 x2 y2 y3 x4 y5 x5 y6 x6", "z1 z0"},
    {"x0 y0 x1 y1 x2 y2 x3 y4 x5 y6 x6", "z2 z1 z0"},
    {"x0 y0 x1 y1 x2 y2 y3 x4 y6 x6", "z3 z2 z1 z0"},
    {"x0 y0 x1 y1 x2 y2 x3 y4 x6", "z4 z3 z2 z1 z0"},
    {"x0 y0 x1 y1 x2 y2 y3 x4", "z5 z4 z3 z2 z1 z0"},

    {"x0 y0 x1 y1 x2 y2 x3 y3 x4 y4 x5 y5 x6", ""},
    {"x0 y0 x1 y1 x2 x3 y2 x4 y4 x5 y5 x6", "z0"},
    {"x0 y0 x1 y1 x2 y2 x3 y4 x5 y5 x6", "z1 z0"},
    {"x0 y0 x1 y1 x2 x3 y2 x4 y5 x6", "z2 z1 z0"},
    {"x0 y0 x1 y1 x2 y2 x3 y4 x6", "z3 z2 z1 z0"},
    {"x0 y0 x1 y1 x2 y2 x3 y4", "z4 z3 z2 z1 z0"},
    {"x0 y0 x1 y1 x2 y3 x4", "z4 z3 z2 z1 y2 z0"},

    {"x0 y0 x1 y1 y2 x2 y3 x3 y4 x4 y5 x5", ""},
    {"x0 y0 x1 y1 x2 y2 x3 y4 x4 y5 x5", "z0"},
    {"x0 y0 x1 y1 y2 x2 y3 x4 y5 x5", "z1 z0"},
    {"x0 y0 x1 y1 x2 y2 x3 y4 x5", "z2 z1 z0"},
    {"x0 y0 x1 y1 y2 x2 y3 x4", "z3 z2 z1 z0"},
    {"x0 y0 x1 y1 x2 y3 x4", "z3 z2 z1 z0 y2"},
    {"x0 y0 x1 y1 y3 x4", "z3 z2 z1 z0 y2 x2"},
}};

constexpr PipeListing kZxTwoFragments = {{
    {"s0 x0 y0 x1 y1 x2 y2 x3 y3 y4 x4 y5 x5 y6 x6 y7", ""},
    {"s0 x0 y0 x1 y1 x2 y2 x3 y4 x4 y5 x5 y6 x6 y7", "z0"},
    {"s0 x0 y0 x1 y1 x2 y2 x3 y4 y5 x5 y6 x6 y7", "z1 z0"},
    {"s0 x0 y0 x1 y1 x2 y2 x3 y4 x5 y6 x6 y7", "z2 z1 z0"},
    {"s0 x0 y0 x1 y1 x2 y2 x3 y4 y6 x6 y7", "z3 z2 z1 z0"},
    {"s0 x0 y0 x1 y1 x2 y2 x3 y4 x6 y7", "z4 z3 z2 z1 z0"},
    {"s0 x0 y0 x1 y1 x2 y2 x3 y4 y7", "z4 z3 z2 z1 z0 z5"},

    {"s0 x0 y0 x1 y1 x2 y2 y3 x3 y4 x4 y5 x5 y6 x6", ""},
    {"s0 x0 y0 x1 y1 x2 y2 x3 y4 x4 y5 x5 y6 x6", "z0"},
    {"s0 x0 y0 x1 y1 x2 y2 y3 x4 y5 x5 y6 x6", "z1 z0"},
    {"s0 x0 y0 x1 y1 x2 y2 x3 y4 x5 y6 x6", "z2 z1 z0"},
    {"s0 x0 y0 x1 y1 x2 y2 y3 x4 y6 x6", "z3 z2 z1 z0"},
    {"s0 x0 y0 x1 y1 x2 y2 x3 y4 x6", "z4 z3 z2 z1 z0"},
    {"s0 x0 y0 x1 y1 x2 y2 y3 x4", "z4 z3 z2 z1 z0 z5"},

    {"s0 x0 y0 x1 y1 x2 y3 x3 y4 x4 y5 x5 y6 y2", ""},
    {"s0 x0 y0 x1 y1 x2 x3 y4 x4 y5 x5 y6 y2", "z0"},
    {"s0 x0 y0 x1 y1 x2 y3 x4 y5 x5 y6 y2", "z1 z0"},
    {"s0 x0 y0 x1 y1 x2 x3 y4 x5 y6 y2", "z2 z1 z0"},
    {"s0 x0 y0 x1 y1 x2 y3 x4 y6 y2", "z3 z2 z1 z0"},
    {"s0 x0 y0 x1 y1 x2 x3 y4 y2", "z4 z3 z2 z1 z0"},
    {"s0 x0 y0 x1 y1 x2 x3 y4", "z4 z3 z2 z1 z0 y2"},

    {"s0 x0 y0 x1 y1 x2 y3 x3 y4 x4 y5 x5 y2", ""},
    {"s0 x0 y0 x1 y1 x2 x3 y4 x4 y5 x5 y2", "z0"},
    {"s0 x0 y0 x1 y1 x2 y3 x4 y5 x5 y2", "z1 z0"},
    {"s0 x0 y0 x1 y1 x2 x3 y4 x5 y2", "z2 z1 z0"},
    {"s0 x0 y0 x1 y1 x2 y3 x4 y2", "z3 z2 z1 z0"},
    {"s0 x0 y0 x1 y1 y3 x4 x2", "z3 z2 z1 z0 y2"},
    {"s0 x0 y0 x1 y1 y3 x4", "z3 z2 z1 z0 y2 x2"},

    {"s0 x0 y0 x1 y2 x2 y3 x3 y4 x4 y5 y1", ""},
    {"s0 x0 y0 x1 x2 y2 x3 y4 x4 y5 y1", "z0"},
    {"s0 x0 y0 x1 y2 x2 y3 x4 y5 y1", "z1 z0"},
    {"s0 x0 y0 x1 x2 y2 x3 y4 y1", "z2 z1 z0"},
    {"s0 x0 y0 x1 y1 x3 y4 x2", "z2 z1 z0 y2"},
    {"s0 x0 y0 x1 x3 y4 y1", "z2 z1 z0 y2 x2"},
    {"s0 x0 y0 x1 x3 y4", "z2 z1 z0 y2 x2 y1"},
}};

constexpr PipeListing kZxFourFragments = {{
    {"s0 s1 x0 y0 x1 y1 x2 y2 y3 x3 y4 x4 y5 x5 y6 x6", ""},
    {"s0 s1 x0 y0 x1 y1 x2 y2 x3 y4 x4 y5 x5 y6 x6", "z0"},
    {"s0 s1 x0 y0 x1 y1 x2 y2 y3 x4 y5 x5 y6 x6", "z1 z0"},
    {"s0 s1 x0 y0 x1 y1 x2 y2 x3 y4 x5 y6 x6", "z2 z1 z0"},
    {"s0 s1 x0 y0 x1 y1 x2 y2 y3 x4 y6 x6", "z3 z2 z1 z0"},
    {"s0 s1 x0 y0 x1 y1 x2 y2 x3 y4 x6", "z3 z2 z1 z0 z4"},
    {"s0 s1 x0 y0 x1 y1 x2 y2 y3 x4", "z3 z2 z1 z0 z5 z4"},

    {"s0 s1 x0 y0 x1 y1 x2 x3 y3 x4 y4 x5 y5 x6 y2", ""},
    {"s0 s1 x0 y0 x1 y1 x2 x3 x4 y4 x5 y5 x6 y2", "z0"},
    {"s0 s1 x0 y0 x1 y1 x2 x3 y4 x5 y5 x6 y2", "z1 z0"},
    {"s0 s1 x0 y0 x1 y1 x2 x3 x4 y5 x6 y2", "z2 z1 z0"},
    {"s0 s1 x0 y0 x1 y1 x2 x3 y4 x6 y2", "z3 z2 z1 z0"},
    {"s0 s1 x0 y0 x1 y1 x2 x3 y4 y2", "z3 z2 z1 z0 z4"},
    {"s0 s1 x0 y0 x1 y1 x2 y3 x4", "z3 z2 z1 z0 y2 z4"},

    {"s0 s1 x0 y0 x1 y1 y3 x3 y4 x4 y5 x5 y2 x2", ""},
    {"s0 s1 x0 y0 x1 y1 x3 y4 x4 y5 x5 x2 y2", "z0"},
    {"s0 s1 x0 y0 x1 y1 y3 x4 y5 x5 y2 x2", "z1 z0"},
    {"s0 s1 x0 y0 x1 y1 x3 y4 x5 x2 y2", "z2 z1 z0"},
    {"s0 s1 x0 y0 x1 y1 y3 x4 y2 x2", "z3 z2 z1 z0"},
    {"s0 s1 x0 y0 x1 y1 y3 x4 x2", "z3 z2 z1 z0 y2"},
    {"s0 s1 x0 y0 x1 y1 y3 x4", "z3 z2 z1 z0 y2 x2"},

    {"s0 s1 x0 y0 x1 y2 x3 y3 x4 y4 x5 y1 x2", ""},
    {"s0 s1 x0 y0 x1 x3 y2 x4 y4 x5 x2 y1", "z0"},
    {"s0 s1 x0 y0 x1 y2 x3 y4 x5 y1 x2", "z1 z0"},
    {"s0 s1 x0 y0 x1 y2 x3 y4 y1 x2", "z2 z1 z0"},
    {"s0 s1 x0 y0 x1 y3 x4 y1 x2", "z2 z1 y2 z0"},
    {"s0 s1 x0 y0 x1 y3 x4 x2", "z2 z1 y2 z0 y1"},
    {"s0 s1 x0 y0 x1 y3 x4", "z2 z1 y2 z0 y1 x2"},

    {"s0 s1 x0 y0 y2 x2 y3 x3 y4 x4 y1 x1", ""},
    {"s0 s1 x0 y0 x2 y2 x3 y4 x4 x1 y1", "z0"},
    {"s0 s1 x0 y0 y2 x2 y3 x4 y1 x1", "z1 z0"},
    {"s0 s1 x0 y0 x2 y3 x4 x1 y1", "z1 z0 y2"},
    {"s0 s1 x0 y0 y3 x4 y1 x2", "z1 z0 y2 x1"},
    {"s0 s1 x0 y0 y3 x4 x2", "z1 z0 y2 x1 y1"},
    {"s0 s1 x0 y0 y3 x4", "z1 z0 y2 x1 y1 x2"},
}};

constexpr PipeListing kZxEightFragments = {{
    {"s0 s1 s2 x0 y0 x1 y1 x2 y3 x3 y4 x4 y5 x5 y6 y2", ""},
    {"s0 s1 s2 x0 y0 x1 y1 x2 x3 y4 x4 y5 x5 y6 y2", "z0"},
    {"s0 s1 s2 x0 y0 x1 y1 x2 y3 x4 y5 x5 y6 y2", "z1 z0"},
    {"s0 s1 s2 x0 y0 x1 y1 x2 x3 y4 x5 y6 y2", "z2 z1 z0"},
    {"s0 s1 s2 x0 y0 x1 y1 x2 y3 x4 y6 y2", "z2 z1 z0 z3"},
    {"s0 s1 s2 x0 y0 x1 y1 x2 x3 y4 y2", "z2 z1 z0 z4 z3"},
    {"s0 s1 s2 x0 y0 x1 y1 x2 x3 y4", "z2 z1 z0 z4 z3 y2"},

    {"s0 s1 s2 x0 y0 x1 y1 y3 x3 y4 x4 y5 x5 y2 x2", ""},
    {"s0 s1 s2 x0 y0 x1 y1 x3 y4 x4 y5 x5 x2 y2", "z0"},
    {"s0 s1 s2 x0 y0 x1 y1 y3 x4 y5 x5 y2 x2", "z1 z0"},
    {"s0 s1 s2 x0 y0 x1 y1 x3 y4 x5 x2 y2", "z2 z1 z0"},
    {"s0 s1 s2 x0 y0 x1 y1 y3 x4 y2 x2", "z2 z1 z0 z3"},
    {"s0 s1 s2 x0 y0 x1 y1 y3 x4 x2", "z2 z1 z0 z3 y2"},
    {"s0 s1 s2 x0 y0 x1 y1 y3 x4", "z2 z1 z0 z3 y2 x2"},

    {"s0 s1 s2 x0 y0 x1 y3 x3 y4 x4 y5 y1 y2 x2", ""},
    {"s0 s1 s2 x0 y0 x1 x3 y4 x4 y5 y1 x2 y2", "z0"},
    {"s0 s1 s2 x0 y0 x1 y3 x4 y5 y1 y2 x2", "z1 z0"},
    {"s0 s1 s2 x0 y0 x1 x3 y4 y1 x2 y2", "z2 z1 z0"},
    {"s0 s1 s2 x0 y0 x1 x3 y4 x2 y1", "z2 z1 z0 y2"},
    {"s0 s1 s2 x0 y0 x1 x3 y4 y1", "z2 z1 z0 y2 x2"},
    {"s0 s1 s2 x0 y0 x1 x3 y4", "z2 z1 z0 y2 x2 y1"},

    {"s0 s1 s2 x0 y0 x2 y3 x3 y4 x4 y1 x1 y2", ""},
    {"s0 s1 s2 x0 y0 y2 x3 y4 x4 x1 y1 x2", "z0"},
    {"s0 s1 s2 x0 y0 x2 y3 x4 y1 x1 y2", "z1 z0"},
    {"s0 s1 s2 x0 y0 y3 x4 x1 y1 x2", "z1 z0 y2"},
    {"s0 s1 s2 x0 y0 y3 x4 y1 x2", "z1 z0 y2 x1"},
    {"s0 s1 s2 x0 y0 y3 x4 x2", "z1 z0 y2 x1 y1"},
    {"s0 s1 s2 x0 y0 y3 x4", "z1 z0 y2 x1 y1 x2"},

    {"s0 s1 s2 x0 y2 x2 y3 x3 y4 y0 y1 x1", ""},
    {"s0 s1 s2 x0 x2 y2 x3 y4 y0 x1 y1", "z0"},
    {"s0 s1 s2 x0 x2 y2 x3 y0 x1 y1", "z1 z0"},
    {"s0 s1 s2 x0 y2 x3 x1 y1 x2", "z1 z0 y0"},
    {"s0 s1 s2 x0 x3 y1 x2 y2", "z1 z0 y0 x1"},
    {"s0 s1 s2 x0 x3 x2 y1", "z1 z0 y0 x1 y2"},
    {"s0 s1 s2 x0 x3 y1", "z1 z0 y0 x1 y2 x2"},
}};

}  // namespace

constexpr std::array<PipePatterns<16>, 4> kPattern64kZX = {
    BuildPipePatterns(kZxOneFragment), BuildPipePatterns(kZxTwoFragments),
    BuildPipePatterns(kZxFourFragments), BuildPipePatterns(kZxEightFragments)};

}  // namespace mmd
