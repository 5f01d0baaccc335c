#pragma once

#include <array>
#include <string_view>

#include "addressing/pattern_rules.h"
#include "addressing/pattern_tables.h"

// Patterns of swizzle modes that spread a surface over pipes, the channels of the GPU's memory. A pattern
// says which coordinate bits give each bit of an element's offset in a block. For most, this is a single,
// "plain" one. Those that choose the pipe have equations: each XORs a bit of x and one of y, the same in all
// tables, and a third. They begin at the pipe interleave, after which addresses move on to the next pipe.

namespace mmd {

/// The x and y bit of equation `index`, if there are 2^pipesLog2 pipes. The first two equations pair equal
/// bits: x3^y3 and x4^y4. The others pair the lowest bits that are left of one axis with the highest of the
/// other, alternately: x6^y5 and x5^y6 for 16 pipes; x8^y5, x5^y8, x7^y6 and x6^y7 for 64.
constexpr uint64_t PipePair(uint32_t pipesLog2, uint32_t index) {
    if (index < 2) return CoordBit(Axis::X, 3 + index) | CoordBit(Axis::Y, 3 + index);
    const uint32_t low = 5 + (index - 2) / 2;
    const uint32_t high = pipesLog2 + 7 - low;
    return index % 2 == 0 ? CoordBit(Axis::X, high) | CoordBit(Axis::Y, low)
                          : CoordBit(Axis::X, low) | CoordBit(Axis::Y, high);
}

/// The equations for 2^pipesLog2 pipes. `thirdBits` may be shorter: the others have none.
constexpr BitRow PipeEquations(uint32_t pipesLog2, const BitRow& thirdBits) {
    BitRow row;
    for (uint32_t i = 0; i < pipesLog2; ++i) {
        row.Append(PipePair(pipesLog2, i) | (i < thirdBits.size() ? thirdBits[i] : 0));
    }
    return row;
}

/// A row with equations `pipes` from bit `start` on amid plain bits. 0 below `leading` and from `length` on.
template <size_t kBits>
constexpr std::array<uint64_t, kBits> PlacePipes(const BitRow& plain, const BitRow& pipes, size_t leading,
                                                 size_t start, size_t length = kBits) {
    std::array<uint64_t, kBits> row{};
    size_t next = 0;
    for (size_t bit = leading; bit < length; ++bit) {
        const bool isPipe = bit >= start && bit < start + pipes.size();
        row.at(bit) = isPipe ? pipes[bit - start] : plain[next++];
    }
    return row;
}

/// A pattern for one element size and number of pipes, as names of coordinate bits.
struct PipeListingEntry {
    std::string_view plain;      ///< without those in equations, lowest address bit first
    std::string_view thirdBits;  ///< of the equations, lowest first
};

/// For each element size (1 to 16 bytes), an entry for each number of pipes (1 to 64).
using PipeListing = std::array<PipeListingEntry, kPatternElementSizes * kPatternPipeCounts>;

/// The patterns of a listing, for each pipe interleave.
constexpr PipePatterns<16> BuildPipePatterns(const PipeListing& listing) {
    PipePatterns<16> table{};
    for (uint32_t element = 0; element < kPatternElementSizes; ++element) {
        for (uint32_t pipes = 0; pipes < kPatternPipeCounts; ++pipes) {
            const PipeListingEntry& entry = listing[element * kPatternPipeCounts + pipes];
            const BitRow plain = ParseRow(entry.plain);
            const BitRow equations = PipeEquations(pipes, ParseRow(entry.thirdBits));
            for (uint32_t i = 0; i < kPatternInterleaves; ++i) {
                const uint32_t interleave = kPatternInterleaveLog2 + i;
                table[PipePatternRow(interleave, pipes, element)] =
                    PlacePipes<16>(plain, equations, element, interleave);
            }
        }
    }
    return table;
}

}  // namespace mmd
