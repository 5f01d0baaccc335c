#include <algorithm>
#include <string_view>

#include "addressing/pattern_rules.h"
#include "addressing/pattern_tables.h"

// Patterns of planes on families 143 and 146, for modes S (standard) and D (display): which coordinate bits
// give each bit of an element's offset in a block. X and T modes XOR further bits onto those that choose the
// pipe (memory channel). These begin at the pipe interleave, the bytes after which the next pipe follows.

namespace mmd {
namespace {

// The lowest address bits, up to 256 bytes, for each element size. Above them, y and x bits alternate.
constexpr std::string_view kPlainStandardTiles[kPatternElementSizes] = {
    "x0 x1 x2 x3 y0 y1 y2 y3", "x0 x1 x2 y0 y1 y2 x3", "x0 x1 y0 y1 y2 x2", "x0 y0 y1 x1 x2", "y0 y1 x0 x1"};
constexpr std::string_view kPlainDisplayTiles[kPatternElementSizes] = {
    "x0 x1 x2 y1 y0 y2 x3 y3", "x0 x1 x2 y0 y1 y2 x3", "x0 x1 y0 y1 y2 x2", "x0 y0 x1 x2 y1", "x0 y0 x1 y1"};

/// What is XORed onto the address bits that choose the pipe.
enum class Spread {
    None,
    Pipes,        ///< X: bits from beyond the block, and those of the slice
    WithinBlock,  ///< T: bits of the block alone
};

/// Makes a row from the plain sequence, each pipe bit XORed with its mirror image in the bits above them:
/// with four pipes from bit 8 on, bit 8 gets bit 11, and bit 9 gets bit 10.
template <size_t kBits>
constexpr std::array<uint64_t, kBits> PlanarRow(const BitRow& sequence, Spread spread, uint32_t interleave,
                                                uint32_t pipes) {
    std::array<uint64_t, kBits> row{};
    for (size_t bit = 0; bit < kBits; ++bit) row[bit] = sequence[bit];
    if (spread == Spread::Pipes) {
        const uint32_t count = std::min<uint32_t>(pipes, kBits - interleave);
        for (uint32_t i = 0; i < count; ++i) {
            row[interleave + i] ^=
                sequence[interleave + 2 * count - 1 - i] ^ CoordBit(Axis::Z, count - 1 - i);
        }
    } else if (spread == Spread::WithinBlock) {
        // Where the block ends too early for all mirror images, the lowest pipe bits have none: in 16 bits,
        // with 32 pipes from bit 8 on, only 10 to 12 get 15 to 13.
        const uint32_t end = std::min<uint32_t>(interleave + 2 * pipes, kBits);
        const uint32_t start = interleave + (interleave + 2 * pipes - end);
        for (uint32_t i = 0; start + 2 * i + 1 < end; ++i) row[start + i] ^= sequence[end - 1 - i];
    }
    return row;
}

/// The plain sequence of coordinate bits. It goes on beyond the block, as pipe bits have mirror images there:
/// up to bit 21, for 64 pipes (6 bits) from bit 10 on. The sum below makes 25 bits, a few more than needed.
constexpr BitRow Sequence(const std::string_view (&tiles)[kPatternElementSizes], uint32_t element) {
    BitRow sequence = ParseRow(tiles[element], element);
    ExtendRow(sequence, "yx", kPatternInterleaveLog2 + kPatternInterleaves + 2 * kPatternPipeCounts);
    return sequence;
}

/// The table of a mode that isn't spread over pipes: a row for each element size.
template <size_t kBits>
constexpr PlainPatterns<kBits> Plain(const std::string_view (&tiles)[kPatternElementSizes]) {
    PlainPatterns<kBits> table{};
    for (uint32_t element = 0; element < kPatternElementSizes; ++element) {
        table[element] =
            PlanarRow<kBits>(Sequence(tiles, element), Spread::None, /*interleave=*/0, /*pipes=*/0);
    }
    return table;
}

/// The table of a mode that is spread over pipes: a row for each interleave, pipe count and element size.
template <size_t kBits>
constexpr PipePatterns<kBits> Piped(const std::string_view (&tiles)[kPatternElementSizes], Spread spread) {
    PipePatterns<kBits> table{};
    for (uint32_t element = 0; element < kPatternElementSizes; ++element) {
        const BitRow sequence = Sequence(tiles, element);
        for (uint32_t i = 0; i < kPatternInterleaves; ++i) {
            const uint32_t interleave = kPatternInterleaveLog2 + i;
            for (uint32_t pipes = 0; pipes < kPatternPipeCounts; ++pipes) {
                table[PipePatternRow(interleave, pipes, element)] =
                    PlanarRow<kBits>(sequence, spread, interleave, pipes);
            }
        }
    }
    return table;
}

}  // namespace

constexpr PlainPatterns<8> kPattern256bS = Plain<8>(kPlainStandardTiles);
constexpr PlainPatterns<8> kPattern256bD = Plain<8>(kPlainDisplayTiles);
constexpr PlainPatterns<12> kPattern4kS = Plain<12>(kPlainStandardTiles);
constexpr PlainPatterns<12> kPattern4kD = Plain<12>(kPlainDisplayTiles);
constexpr PlainPatterns<16> kPattern64kS = Plain<16>(kPlainStandardTiles);
constexpr PlainPatterns<16> kPattern64kD = Plain<16>(kPlainDisplayTiles);
constexpr PipePatterns<12> kPattern4kSX = Piped<12>(kPlainStandardTiles, Spread::Pipes);
constexpr PipePatterns<12> kPattern4kDX = Piped<12>(kPlainDisplayTiles, Spread::Pipes);
constexpr PipePatterns<16> kPattern64kSX = Piped<16>(kPlainStandardTiles, Spread::Pipes);
constexpr PipePatterns<16> kPattern64kDX = Piped<16>(kPlainDisplayTiles, Spread::Pipes);
constexpr PipePatterns<16> kPattern64kST = Piped<16>(kPlainStandardTiles, Spread::WithinBlock);
constexpr PipePatterns<16> kPattern64kDT = Piped<16>(kPlainDisplayTiles, Spread::WithinBlock);

}  // namespace mmd
