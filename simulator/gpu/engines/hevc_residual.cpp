/*
 * Turns the differences of a square block into quantised HEVC coefficients and back, and writes
 * them with CABAC. Code has to run first: it fills the levels and finds the last 4 x 4 group that
 * isn't empty, on which IsEmpty, Decode and Write rely. Decode repeats a decoder's integer
 * arithmetic, so that later blocks can be predicted from the samples that the decoder has. Write
 * goes backwards from the last group and needs a block that isn't empty. Its contexts belong to
 * the caller and adapt from block to block.
 */
#include "simulator/gpu/engines/hevc_residual.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>

namespace sim {
namespace {

/// The core transform matrix for 32 samples. Smaller transforms use every second, fourth or eighth row.
constexpr auto kTransform = [] {
    // By angle, in steps of 180/64 degrees.
    constexpr std::array<int, 33> kCosines{64, 90, 90, 90, 89, 88, 87, 85, 83, 82, 80, 78, 75, 73, 70, 67, 64,
                                           61, 57, 54, 50, 46, 43, 38, 36, 31, 25, 22, 18, 13, 9,  4,  0};
    // Row 0 alone reaches angle 0. So the first cosine is 64 instead of about 90, which gives the
    // constant row the same norm as the others.
    std::array<std::array<int16_t, 32>, 32> rows{};
    for (int row = 0; row < 32; ++row) {
        for (int column = 0; column < 32; ++column) {
            // The cosine repeats after 128 steps, is symmetric around 64 and changes sign at 32.
            // Row 5, column 10: 105 becomes 23, so 38. Row 3, column 10: 63 gives -kCosines[1] =
            // -90.
            int angle = (2 * column + 1) * row % 128;
            if (angle > 64) angle = 128 - angle;
            const int value = angle > 32 ? -kCosines[static_cast<size_t>(64 - angle)]
                                         : kCosines[static_cast<size_t>(angle)];
            rows[static_cast<size_t>(row)][static_cast<size_t>(column)] = static_cast<int16_t>(value);
        }
    }
    return rows;
}();

struct Spot {
    uint8_t x, y;
};
/// Up-right diagonal scan: along diagonals, from the lower left up.
template <size_t kSide>
constexpr auto kDiagonal = [] {
    std::array<Spot, kSide * kSide> spots{};
    size_t count = 0;
    for (size_t sum = 0; sum < 2 * kSide - 1; ++sum) {
        // The lower bound keeps y inside the square: for side 4 and sum 5, x starts at 2 with y =
        // 3.
        for (size_t x = sum < kSide ? 0 : sum - kSide + 1; x <= sum && x < kSide; ++x) {
            spots[count++] = {static_cast<uint8_t>(x), static_cast<uint8_t>(sum - x)};
        }
    }
    return spots;
}();

// Order of the 4 x 4 groups in a block: 8 x 8 groups for 32 samples a side, 2 x 2 for 8. The same
// diagonal orders the levels within a group.
std::span<const Spot> GroupsOf(uint32_t log2Size) {
    if (log2Size == 5) return kDiagonal<8>;
    if (log2Size == 4) return kDiagonal<4>;
    return kDiagonal<2>;
}

struct Scale {
    int64_t step;  // distance between two levels
    int shift;
};
// The step doubles with every 6 quantizer steps. For quantizer 28, 8 bits and 32 samples: 64 * 16
// << 4 = 16384 and shift 8, so one level is worth a coefficient of 64. The quantizer must not be
// negative, as it becomes an unsigned index.
Scale ScaleOf(const HevcResidual::Format& format) {
    constexpr std::array<int64_t, 6> kScales{40, 45, 51, 57, 64, 72};
    const auto quantizer = static_cast<size_t>(format.quantizer);
    return {kScales[quantizer % 6] * 16 << quantizer / 6,
            format.bitDepth + static_cast<int>(format.log2Size) - 5};
}

}  // namespace

void HevcResidual::Code(std::span<const int16_t> differences, int32_t coarseness) {
    const auto size = static_cast<size_t>(Size()), rowStep = 32 / size;
    // The code below sets just some of the levels if the block is flat or the coarseness is
    // kCoarsest. The rest must be zero.
    std::fill_n(levels_.begin(), size * size, 0);
    last_ = -1;
    const auto [step, shift] = ScaleOf(format_);
    const auto quantize = [&, step = step, shift = shift](float sum) {
        // The two transform passes leave the sum 2^bits times larger than the coefficient that
        // Decode expects.
        const auto bits = static_cast<int>(2 * format_.log2Size) + format_.bitDepth - 3;
        const float level = std::ldexp(sum, shift - bits) / static_cast<float>(step);
        return static_cast<int32_t>(std::lround(std::clamp(level, -32768.f, 32767.f)));
    };
    // A flat block has just the constant coefficient, so the transform can be skipped. Its level
    // isn't rounded to the coarseness, which keeps plain areas accurate. With the scale for
    // quantizer 28, 8 bits and 32 samples, a difference of 5 gives level 10, and Decode returns 5.
    if (std::ranges::all_of(differences, [&](int16_t value) { return value == differences[0]; })) {
        levels_[0] = quantize(64.f * 64.f * static_cast<float>(size * size) * differences[0]);
    } else {
        const size_t kept = coarseness < kCoarsest ? size : 4;
        const auto round = [&](float sum) {
            // Rounds to the nearest multiple, halves away from zero. With coarseness 8, level 11
            // becomes 8, 12 becomes 16 and -3 becomes 0; coarseness 1 changes nothing.
            const int32_t level = quantize(sum), half = level < 0 ? -coarseness / 2 : coarseness / 2;
            return (level + half) / coarseness * coarseness;
        };
        std::array<float, 1024> rows;
        for (size_t y = 0; y < size; ++y) {
            for (size_t u = 0; u < kept; ++u) {
                const std::array<int16_t, 32>& wave = kTransform[u * rowStep];
                // With differences of up to 10 bits, the sum is at most 32 * 90 * 1023, below
                // 2^24, so the float holds it exactly.
                int32_t sum = 0;
                for (size_t x = 0; x < size; ++x) sum += wave[x] * differences[y * size + x];
                rows[y * size + u] = static_cast<float>(sum);
            }
        }
        // Second pass, down the columns of the first pass's results. It adds up row by row, so
        // that all kept frequencies advance together.
        for (size_t v = 0; v < kept; ++v) {
            std::array<float, 32> sums{};
            for (size_t y = 0; y < size; ++y) {
                const auto factor = static_cast<float>(kTransform[v * rowStep][y]);
                for (size_t u = 0; u < kept; ++u) sums[u] += factor * rows[y * size + u];
            }
            for (size_t u = 0; u < kept; ++u) levels_[v * size + u] = round(sums[u]);
        }
    }
    // The groups are visited in coding order, so the last hit stays. Without a level, last_
    // remains -1 and the block counts as empty.
    const std::span<const Spot> groups = GroupsOf(format_.log2Size);
    for (size_t i = 0; i < groups.size(); ++i) {
        for (size_t row = 0; row < 4; ++row) {
            const auto first = levels_.begin() +
                               static_cast<std::ptrdiff_t>((4 * groups[i].y + row) * size + 4 * groups[i].x);
            if (std::any_of(first, first + 4, [](int32_t level) { return level != 0; })) {
                last_ = static_cast<int32_t>(i);
            }
        }
    }
}

// Needs room for size * size values. An empty block gives zeros, so callers needn't check for it.
void HevcResidual::Decode(std::span<int16_t> differences) const {
    const auto size = static_cast<size_t>(Size()), rowStep = 32 / size;
    const auto [step, shift] = ScaleOf(format_);
    // The vertical pass comes first, as in HEVC. The rounding and clamping between the passes
    // would give other samples in the other order. The array is transposed: u selects the row.
    std::array<int32_t, 1024> columns{};
    for (size_t v = 0; v < size; ++v) {
        for (size_t u = 0; u < size; ++u) {
            if (levels_[v * size + u] == 0) continue;
            // Needs 64 bits: at quantizer 51 the step is 233472, and a level of 32767 times that
            // exceeds 32 bits.
            const int64_t scaled = (levels_[v * size + u] * step + (int64_t{1} << (shift - 1))) >> shift;
            const auto coefficient = static_cast<int32_t>(std::clamp<int64_t>(scaled, INT16_MIN, INT16_MAX));
            for (size_t y = 0; y < size; ++y)
                columns[u * size + y] += kTransform[v * rowStep][y] * coefficient;
        }
    }
    // The second pass drops 12 bits for 8-bit samples and 10 for 10-bit ones.
    const int last = 20 - format_.bitDepth;
    std::array<int32_t, 1024> sums{};
    for (size_t u = 0; u < size; ++u) {
        for (size_t y = 0; y < size; ++y) {
            const int32_t value =
                std::clamp<int32_t>((columns[u * size + y] + 64) >> 7, INT16_MIN, INT16_MAX);
            if (value == 0) continue;
            for (size_t x = 0; x < size; ++x) sums[y * size + x] += kTransform[u * rowStep][x] * value;
        }
    }
    for (size_t i = 0; i < size * size; ++i) {
        differences[i] = static_cast<int16_t>((sums[i] + (1 << (last - 1))) >> last);
    }
}

// The tables hold the start values of HEVC for the three init types. They have to stay as long as
// the context arrays, because fill writes one context for each value.
HevcResidual::Contexts::Contexts(size_t set, int quantizer) {
    constexpr uint8_t kLast[3][18] = {
        {110, 110, 124, 125, 140, 153, 125, 127, 140, 109, 111, 143, 127, 111, 79, 108, 123, 63},
        {125, 110, 94, 110, 95, 79, 125, 111, 110, 78, 110, 111, 111, 95, 94, 108, 123, 108},
        {125, 110, 124, 110, 95, 94, 125, 111, 111, 79, 125, 126, 111, 111, 79, 108, 123, 93}};
    constexpr uint8_t kGroups[3][4] = {{91, 171, 134, 141}, {121, 140, 61, 154}, {121, 140, 61, 154}};
    constexpr uint8_t kSignificant[3][42] = {
        {111, 111, 125, 110, 110, 94,  124, 108, 124, 107, 125, 141, 179, 153,
         125, 107, 125, 141, 179, 153, 125, 107, 125, 141, 179, 153, 125, 140,
         139, 182, 182, 152, 136, 152, 136, 153, 136, 139, 111, 136, 139, 111},
        {155, 154, 139, 153, 139, 123, 123, 63,  153, 166, 183, 140, 136, 153,
         154, 166, 183, 140, 136, 153, 154, 166, 183, 140, 136, 153, 154, 170,
         153, 123, 123, 107, 121, 107, 121, 167, 151, 183, 140, 151, 183, 140},
        {170, 154, 139, 153, 139, 123, 123, 63,  124, 166, 183, 140, 136, 153,
         154, 166, 183, 140, 136, 153, 154, 166, 183, 140, 136, 153, 154, 170,
         153, 138, 138, 122, 121, 122, 121, 167, 151, 183, 140, 151, 183, 140}};
    constexpr uint8_t kAboveOne[3][24] = {{140, 92,  137, 138, 140, 152, 138, 139, 153, 74,  149, 92,
                                           139, 107, 122, 152, 140, 179, 166, 182, 140, 227, 122, 197},
                                          {154, 196, 196, 167, 154, 152, 167, 182, 182, 134, 149, 136,
                                           153, 121, 136, 137, 169, 194, 166, 167, 154, 167, 137, 182},
                                          {154, 196, 167, 167, 154, 152, 167, 182, 182, 134, 149, 136,
                                           153, 121, 136, 122, 169, 208, 166, 167, 154, 152, 167, 182}};
    constexpr uint8_t kAboveTwo[3][6] = {
        {138, 153, 136, 167, 152, 152}, {107, 167, 91, 122, 107, 167}, {107, 167, 91, 107, 107, 167}};
    const auto fill = [&](auto& contexts, const auto& values) {
        std::ranges::transform(values[set], contexts.begin(),
                               [&](uint8_t value) { return CabacContext::OfHevc(value, quantizer); });
    };
    // X and Y start alike but adapt separately.
    fill(lastX, kLast);
    fill(lastY, kLast);
    fill(groups, kGroups);
    fill(significant, kSignificant);
    fill(aboveOne, kAboveOne);
    fill(aboveTwo, kAboveTwo);
}

// Writes the position of the last level, from which decoders start reading. Needs last_ >= 0.
void HevcResidual::WriteLast(CabacEncoder& out, Contexts& contexts) const {
    const auto [groupX, groupY] = GroupsOf(format_.log2Size)[static_cast<size_t>(last_)];
    const auto size = static_cast<size_t>(Size());
    Spot last{};
    // In scan order, so the last hit is the level that is coded first.
    for (const auto& [x, y] : kDiagonal<4>) {
        if (levels_[(4u * groupY + y) * size + 4u * groupX + x] != 0) last = {x, y};
    }
    const std::array<uint32_t, 2> places{4u * groupX + last.x, 4u * groupY + last.y};
    // Places from 4 on share prefixes, and a suffix tells them apart. 13 is 1101 in binary: prefix
    // 2 * 4 - 2 + 1 = 7 stands for 12 to 15, and the 2 lowest bits, 01, follow as suffix.
    const auto prefixOf = [](uint32_t place) {
        if (place < 4) return place;
        const auto bits = static_cast<uint32_t>(std::bit_width(place));
        return 2 * bits - 2 + (place >> (bits - 2) & 1);
    };
    const uint32_t log2Size = format_.log2Size;
    // Each luma size has its own range of contexts: from 3 for 8 samples, 6 for 16 and 10 for 32.
    // Chroma shares the three from 15 on.
    const uint32_t offset = format_.isChroma ? 15 : 3 * (log2Size - 2) + (log2Size - 1) / 4;
    const uint32_t shift = format_.isChroma ? log2Size - 2 : (log2Size + 1) / 4;
    for (size_t axis = 0; axis < 2; ++axis) {
        auto& set = axis == 0 ? contexts.lastX : contexts.lastY;
        const uint32_t prefix = prefixOf(places[axis]);
        for (uint32_t i = 0; i < prefix; ++i) out.Bit(set[offset + (i >> shift)], true);
        // The longest prefix needs no closing zero: 9 for 32 samples, as decoders stop there by
        // themselves.
        if (prefix < 2 * log2Size - 1) out.Bit(set[offset + (prefix >> shift)], false);
    }
    // Both suffixes come after both prefixes, X before Y.
    for (const uint32_t place : places) {
        if (place >= 4) out.Plain(place, static_cast<uint32_t>(std::bit_width(place)) - 2);
    }
}

/// Context of sig_coeff_flag. `codedAround`: whether the groups to the right (1) and below (2) have levels.
size_t HevcResidual::SignificanceContext(uint32_t x, uint32_t y, uint32_t codedAround) const {
    const size_t chroma = format_.isChroma ? 27 : 0;
    // The constant coefficient has a context of its own.
    if (x + y == 0) return chroma;
    const uint32_t inX = x % 4, inY = y % 4;
    const auto near = [](uint32_t distance) { return distance == 0 ? 2u : distance == 1 ? 1u : 0u; };
    size_t context = 2;
    // Levels are likelier next to groups that have some. If just the right one has, the row
    // decides; if just the lower one has, the column does. With both, the context stays 2.
    if (codedAround == 0) context = inX + inY == 0 ? 2 : inX + inY < 3 ? 1 : 0;
    if (codedAround == 1) context = near(inY);
    if (codedAround == 2) context = near(inX);
    if (format_.isChroma) return chroma + context + (format_.log2Size == 3 ? 9 : 12);
    if (x >= 4 || y >= 4) context += 3;
    // For x = 5, y = 1 in a block of 16 with levels on the right: 1 + 3 + 21 = 25.
    return context + (format_.log2Size == 3 ? 9 : 21);
}

void HevcResidual::Write(CabacEncoder& out, Contexts& contexts) const {
    WriteLast(out, contexts);
    const auto size = static_cast<uint32_t>(Size()), side = size / 4;
    const std::span<const Spot> groups = GroupsOf(format_.log2Size);
    std::array<std::array<bool, 9>, 9> isCoded{};
    bool followsLarge = false;  // the previous group had levels above 1
    for (int32_t i = last_; i >= 0; --i) {
        const auto [groupX, groupY] = groups[static_cast<size_t>(i)];
        std::array<int32_t, 16> levels;
        for (size_t n = 0; n < levels.size(); ++n) {
            const auto [x, y] = kDiagonal<4>[n];
            levels[n] = levels_[(4u * groupY + y) * size + 4u * groupX + x];
        }
        const bool hasLevels = std::ranges::any_of(levels, [](int32_t level) { return level != 0; });
        const uint32_t around = (groupX + 1u < side && isCoded[groupY][groupX + 1u] ? 1u : 0u) |
                                (groupY + 1u < side && isCoded[groupY + 1u][groupX] ? 2u : 0u);
        // Decoders take the last group and group 0 as coded, so these get no flag, even if group 0
        // is empty.
        const bool isTold = i < last_ && i > 0;
        if (isTold) {
            out.Bit(contexts.groups[(around != 0 ? 1u : 0u) + (format_.isChroma ? 2u : 0u)], hasLevels);
            if (!hasLevels) continue;
        }
        isCoded[groupY][groupX] = true;
        int32_t n = 15;
        if (i == last_) {
            while (levels[static_cast<size_t>(n)] == 0) --n;
            --n;  // the last level's position was already written
        }
        // If a flag promised levels and the others are all zero, the first one can't be, so its
        // flag is left out.
        bool isOnlyFirstLeft = isTold;
        for (; n >= 0; --n) {
            const bool isSignificant = levels[static_cast<size_t>(n)] != 0;
            if (n == 0 && isOnlyFirstLeft) break;
            const auto [x, y] = kDiagonal<4>[static_cast<size_t>(n)];
            out.Bit(contexts.significant[SignificanceContext(4u * groupX + x, 4u * groupY + y, around)],
                    isSignificant);
            if (isSignificant) isOnlyFirstLeft = false;
        }
        // Just group 0 gets here without levels. Its zeros had to be written nevertheless.
        if (!hasLevels) continue;
        const size_t set = (i == 0 || format_.isChroma ? 0u : 2u) + (followsLarge ? 1u : 0u);
        WriteLevels(out, contexts, levels, set);
        size_t told = 0;
        // Counts just the 8 levels that got a flag for being above 1, because decoders know no
        // more at this point. Groups without levels leave the value as it was.
        followsLarge = false;
        for (size_t k = levels.size(); k-- > 0 && told < 8;) {
            if (levels[k] == 0) continue;
            ++told;
            followsLarge |= std::abs(levels[k]) > 1;
        }
    }
}

// Writes a group's sizes and signs, from its last level to its first: flags for above 1, one flag
// for above 2, signs, then the rests.
void HevcResidual::WriteLevels(CabacEncoder& out, Contexts& contexts, std::span<const int32_t> levels,
                               size_t set) const {
    std::array<uint32_t, 16> sizes;
    size_t count = 0;
    uint32_t signs = 0;
    for (size_t n = levels.size(); n-- > 0;) {
        if (levels[n] == 0) continue;
        sizes[count++] = static_cast<uint32_t>(std::abs(levels[n]));
        signs = signs << 1 | (levels[n] < 0 ? 1u : 0u);
    }
    constexpr size_t kTold = 8;
    // The context climbs from 1 to 3 with levels of 1, and falls to 0 for the rest of the group
    // after a larger one.
    size_t context = 1, firstLarge = count;
    for (size_t i = 0; i < std::min(count, kTold); ++i) {
        const bool isLarge = sizes[i] > 1;
        out.Bit(contexts.aboveOne[4 * set + context + (format_.isChroma ? 16 : 0)], isLarge);
        if (isLarge) {
            context = 0;
            firstLarge = std::min(firstLarge, i);
        } else if (context > 0 && context < 3) {
            ++context;
        }
    }
    if (firstLarge < count) {
        out.Bit(contexts.aboveTwo[set + (format_.isChroma ? 4 : 0)], sizes[firstLarge] > 2);
    }
    // Each level has its sign here, so the parameter sets must not turn on sign data hiding.
    out.Plain(signs, static_cast<uint32_t>(count));
    uint32_t rice = 0;
    for (size_t i = 0; i < count; ++i) {
        // The smallest size that the flags leave open: a level without flags is at least 1, the
        // first large one at least 3 if both its flags are set, the others at least 2. Smaller
        // ones are fully told.
        const uint32_t told = i >= kTold ? 1 : i == firstLarge ? 3 : 2;
        if (sizes[i] < told) continue;
        uint32_t rest = sizes[i] - told;
        // Rice code: for rice 1 and rest 5, the prefix is 110 and the suffix 1, so 2 * 2 + 1.
        if (rest < 4u << rice) {
            const uint32_t ones = rest >> rice;
            out.Plain((2u << ones) - 2, ones + 1);
            out.Plain(rest, rice);
        } else {
            // Four ones announce a code whose suffix grows with the prefix. For rice 0 and rest 9:
            // 5 remains, one more 1 takes 2 of it, then come 0 and 3 in 2 bits: 1111 1 0 11.
            rest -= 4u << rice;
            uint32_t bits = rice + 1;
            out.Plain(15, 4);
            for (; rest >= 1u << bits; ++bits) {
                out.Plain(1, 1);
                rest -= 1u << bits;
            }
            out.Plain(0, 1);
            out.Plain(rest, bits);
        }
        // Large levels make longer suffixes worthwhile: a size above 3 raises rice to 1, above 6
        // then to 2, up to 4. Decoders adapt alike.
        if (sizes[i] > 3u << rice) rice = std::min(rice + 1, 4u);
    }
}

}  // namespace sim
