#include <algorithm>
#include <string_view>

#include "addressing/pattern_rules.h"
#include "addressing/pattern_tables.h"

namespace mmd {
namespace {

// The 256-byte tile at the bottom of each pattern, one for each element size. Above it y and x take turns.
constexpr std::string_view kPlainStandardTiles[kPatternElementSizes] = {
    "x0 x1 x2 x3 y0 y1 y2 y3", "x0 x1 x2 y0 y1 y2 x3", "x0 x1 y0 y1 y2 x2", "x0 y0 y1 x1 x2", "y0 y1 x0 x1"};
constexpr std::string_view kPlainDisplayTiles[kPatternElementSizes] = {
    "x0 x1 x2 y1 y0 y2 x3 y3", "x0 x1 x2 y0 y1 y2 x3", "x0 x1 y0 y1 y2 x2", "x0 y0 x1 x2 y1", "x0 y0 x1 y1"};

enum class Spread {
    None,
    Pipes,        ///< X: with bits from beyond the block and the slice
    WithinBlock,  ///< T: with bits of the block alone
};

/// What the pipe bits of a row become when it is spread over the pipes: each is XORed with its mirror image
/// in the bits above them.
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
        const uint32_t end = std::min<uint32_t>(interleave + 2 * pipes, kBits);
        const uint32_t start = interleave + (interleave + 2 * pipes - end);
        for (uint32_t i = 0; start + 2 * i + 1 < end; ++i) row[start + i] ^= sequence[end - 1 - i];
    }
    return row;
}

constexpr BitRow Sequence(const std::string_view (&tiles)[kPatternElementSizes], uint32_t element) {
    BitRow sequence = ParseRow(tiles[element], element);
    ExtendRow(sequence, "yx", kPatternInterleaveLog2 + kPatternInterleaves + 2 * kPatternPipeCounts);
    return sequence;
}

template <size_t kBits>
constexpr PlainPatterns<kBits> Plain(const std::string_view (&tiles)[kPatternElementSizes]) {
    PlainPatterns<kBits> table{};
    for (uint32_t element = 0; element < kPatternElementSizes; ++element) {
        table[element] = PlanarRow<kBits>(Sequence(tiles, element), Spread::None, 0, 0);
    }
    return table;
}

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
