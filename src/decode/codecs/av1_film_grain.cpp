#include "decode/codecs/av1_film_grain.h"

#include <algorithm>
#include <span>

namespace mmd {
namespace {

using Point = Av1GrainRecord::Point;

constexpr size_t kLumaRows = 73, kLumaColumns = 82, kChromaRows = 38, kChromaColumns = 44;
/// Samples that only serve to start the filter.
constexpr size_t kMargin = 3;

template <size_t rows, size_t columns>
using Samples = std::array<std::array<int16_t, columns>, rows>;
using LumaSamples = Samples<kLumaRows, kLumaColumns>;
using ChromaSamples = Samples<kChromaRows, kChromaColumns>;

constexpr int32_t Round(int32_t value, uint32_t bits) { return (value + ((1 << bits) >> 1)) >> bits; }

class GrainRandom {
public:
    explicit GrainRandom(uint16_t seed) : state_(seed) {}

    int32_t Next() {
        constexpr uint32_t kBits = 11;
        const uint32_t bit = (state_ ^ state_ >> 1 ^ state_ >> 3 ^ state_ >> 12) & 1;
        state_ = state_ >> 1 | bit << 15;
        return kGaussianSequence[state_ >> (16 - kBits)];
    }

private:
    uint32_t state_;
};

template <size_t rows, size_t columns>
void FillWithNoise(Samples<rows, columns>& samples, bool isUsed, uint16_t seed, uint32_t shift) {
    GrainRandom random(seed);
    for (auto& row : samples) {
        for (int16_t& sample : row)
            sample = isUsed ? static_cast<int16_t>(Round(random.Next(), shift)) : int16_t{0};
    }
}

/// Lets each sample follow its earlier neighbours, those of the rows above and those before it in its row.
class GrainFilter {
public:
    GrainFilter(const Av1GrainRecord& grain)
        : grain_(grain),
          lag_(std::min<size_t>(grain.lag, kMargin)),
          least_(-(128 << grain.bitDepthMinus8)),
          most_((128 << grain.bitDepthMinus8) - 1) {}

    void Run(LumaSamples& luma) const {
        for (size_t row = kMargin; row < kLumaRows; ++row) Run(luma, row, grain_.lumaCoefficients, {});
    }
    void Run(ChromaSamples& chroma, const LumaSamples& luma, std::span<const int8_t, 25> coefficients) const {
        const int32_t ofLuma = grain_.lumaPointCount > 0 ? coefficients[2 * lag_ * (lag_ + 1)] : 0;
        for (size_t row = kMargin; row < kChromaRows; ++row) {
            RowSums<kChromaColumns> sums{};
            for (size_t i = 0; i < sums.size(); ++i) {
                const size_t y = 2 * (row - kMargin) + kMargin, x = 2 * i + kMargin;
                const int32_t four = luma[y][x] + luma[y][x + 1] + luma[y + 1][x] + luma[y + 1][x + 1];
                sums[i] = Round(four, 2) * ofLuma;
            }
            Run(chroma, row, coefficients, sums);
        }
    }

private:
    template <size_t columns>
    using RowSums = std::array<int32_t, columns - 2 * kMargin>;

    /// `sums` is what else the samples follow.
    template <size_t rows, size_t columns>
    void Run(Samples<rows, columns>& samples, size_t row, std::span<const int8_t> coefficients,
             RowSums<columns> sums) const {
        const int8_t* coefficient = coefficients.data();
        for (size_t y = row - lag_; y < row; ++y) {
            for (size_t x = kMargin - lag_; x <= kMargin + lag_; ++x) {
                const int16_t factor = *coefficient++;
                for (size_t i = 0; i < sums.size(); ++i) sums[i] += samples[y][x + i] * factor;
            }
        }
        std::array<int32_t, kMargin> factors{};  // of the samples before, the nearest first
        std::reverse_copy(coefficient, coefficient + lag_, factors.begin());
        auto& line = samples[row];
        int32_t first = line[kMargin - 1], second = line[kMargin - 2], third = line[kMargin - 3];
        for (size_t i = 0; i < sums.size(); ++i) {
            const int32_t sum = sums[i] + third * factors[2] + second * factors[1] + first * factors[0];
            third = second;
            second = first;
            first = std::clamp(line[kMargin + i] + Round(sum, grain_.coefficientShift), least_, most_);
            line[kMargin + i] = static_cast<int16_t>(first);
        }
    }

    const Av1GrainRecord& grain_;
    const size_t lag_;
    const int32_t least_, most_;
};

/// Leaves out the rows and columns before `first`.
template <size_t rows, size_t columns, typename Pattern>
void Pack(const Samples<rows, columns>& samples, size_t first, Pattern& pattern) {
    size_t row = first;
    for (auto& group : pattern) {
        for (auto& line : group.samples) {
            std::ranges::copy(std::span(samples[row++]).subspan(first), line.begin());
        }
    }
}

/// Straight lines between the points.
void FillScaling(std::span<const Point> points, Av1GrainTables::Scaling& scaling) {
    scaling.fill(0);
    if (points.empty()) return;
    std::fill_n(scaling.begin(), points.front()[0], points.front()[1]);
    for (size_t i = 0; i + 1 < points.size(); ++i) {
        const auto [from, start] = points[i];
        const auto [to, end] = points[i + 1];
        const int32_t width = to - from;
        if (width <= 0) continue;
        const int32_t slope = (end - start) * ((65536 + (width >> 1)) / width);
        for (int32_t x = 0; x < width; ++x) {
            scaling[static_cast<size_t>(from + x)] =
                static_cast<uint16_t>(start + ((x * slope + 32768) >> 16));
        }
    }
    std::fill(scaling.begin() + points.back()[0], scaling.end(), points.back()[1]);
}

template <size_t count>
std::span<const Point> FirstOf(const std::array<Point, count>& points, size_t used) {
    return std::span(points).first(std::min(used, count));
}

}  // namespace

void MakeGrain(const Av1GrainRecord& grain, Av1GrainTables& tables) {
    constexpr uint16_t kCbSeed = 0xB524, kCrSeed = 0x49D8;
    constexpr size_t kFirstLuma = 9, kFirstChroma = 6;
    const uint32_t shift = 4u - grain.bitDepthMinus8 + grain.scaleShift;
    const auto seedWith = [&](uint16_t bits) { return static_cast<uint16_t>(grain.seed ^ bits); };
    LumaSamples luma;
    ChromaSamples cb, cr;
    FillWithNoise(luma, grain.lumaPointCount > 0, grain.seed, shift);
    FillWithNoise(cb, grain.cbPointCount > 0 || grain.chromaFromLuma, seedWith(kCbSeed), shift);
    FillWithNoise(cr, grain.crPointCount > 0 || grain.chromaFromLuma, seedWith(kCrSeed), shift);

    const GrainFilter filter(grain);
    filter.Run(luma);
    filter.Run(cb, luma, grain.cbCoefficients);
    filter.Run(cr, luma, grain.crCoefficients);
    Pack(luma, kFirstLuma, tables.luma);
    Pack(cb, kFirstChroma, tables.cb);
    Pack(cr, kFirstChroma, tables.cr);

    FillScaling(FirstOf(grain.lumaPoints, grain.lumaPointCount), tables.lumaScaling);
    if (grain.chromaFromLuma) {
        tables.cbScaling = tables.crScaling = tables.lumaScaling;
    } else {
        FillScaling(FirstOf(grain.cbPoints, grain.cbPointCount), tables.cbScaling);
        FillScaling(FirstOf(grain.crPoints, grain.crPointCount), tables.crScaling);
    }
}

}  // namespace mmd
