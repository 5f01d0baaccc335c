#include "decode/codecs/av1_film_grain.h"

#include <algorithm>
#include <span>

// The first part of the standard's film grain synthesis, for 4:2:0: random noise in a template of each plane,
// made as coarse as the film's by an auto-regressive filter. The engine adds blocks of the templates.

namespace mmd {
namespace {

using Point = Av1GrainRecord::Point;

constexpr size_t kLumaRows = 73, kLumaColumns = 82, kChromaRows = 38, kChromaColumns = 44;
/// Width of the top, left and right edges that the filter reads but doesn't change, in samples.
constexpr size_t kMargin = 3;

/// Noise for a template.
template <size_t rows, size_t columns>
using Samples = std::array<std::array<int16_t, columns>, rows>;
using LumaSamples = Samples<kLumaRows, kLumaColumns>;
using ChromaSamples = Samples<kChromaRows, kChromaColumns>;

/// Divides by 2 to the power of `bits`, and rounds to the nearest number.
constexpr int32_t Round(int32_t value, uint32_t bits) { return (value + ((1 << bits) >> 1)) >> bits; }

/// The standard's random numbers: a shift register chooses one of `kGaussianSequence`.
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

/// Fills `samples` with random noise, divided by 2 to the power of `shift`, or with zeros without `hasGrain`.
template <size_t rows, size_t columns>
void FillWithNoise(Samples<rows, columns>& samples, bool hasGrain, uint16_t seed, uint32_t shift) {
    GrainRandom random(seed);
    for (auto& row : samples) {
        for (int16_t& sample : row)
            sample = hasGrain ? static_cast<int16_t>(Round(random.Next(), shift)) : int16_t{0};
    }
}

/// The standard's auto-regressive filter, which makes neighbouring grain samples alike. It adds to each
/// sample a weighted sum of its neighbours: of those in the rows above and those to the left, up to `lag`
/// samples away. With a lag of 2, the sample X has these 12 neighbours:
///     o o o o o
///     o o o o o
///     o o X
/// For chroma, the sum also includes the luma grain at the same position.
class GrainFilter {
public:
    GrainFilter(const Av1GrainRecord& grain)
        : grain_(grain),
          lag_(std::min<size_t>(grain.lag, kMargin)),
          least_(-(128 << grain.bitDepthMinus8)),
          most_((128 << grain.bitDepthMinus8) - 1) {}

    void FilterLuma(LumaSamples& luma) const {
        for (size_t row = kMargin; row < kLumaRows; ++row) FilterRow(luma, row, grain_.lumaCoefficients, {});
    }
    void FilterChroma(ChromaSamples& chroma, const LumaSamples& luma,
                      std::span<const int8_t, 25> coefficients) const {
        // The coefficient for luma follows those for the neighbours, which are 2 * lag * (lag + 1).
        const int32_t lumaFactor = grain_.lumaPointCount > 0 ? coefficients[2 * lag_ * (lag_ + 1)] : 0;
        for (size_t row = kMargin; row < kChromaRows; ++row) {
            RowSums<kChromaColumns> sums{};
            for (size_t i = 0; i < sums.size(); ++i) {
                // The mean of the four luma samples at a chroma sample.
                const size_t y = 2 * (row - kMargin) + kMargin, x = 2 * i + kMargin;
                const int32_t four = luma[y][x] + luma[y][x + 1] + luma[y + 1][x] + luma[y + 1][x + 1];
                sums[i] = Round(four, 2) * lumaFactor;
            }
            FilterRow(chroma, row, coefficients, sums);
        }
    }

private:
    /// The weighted sum for each sample of a row, without the margins at both ends.
    template <size_t columns>
    using RowSums = std::array<int32_t, columns - 2 * kMargin>;

    /// Filters a row. `sums` begins with what luma adds to each sample: 0 if the row is one of luma itself.
    template <size_t rows, size_t columns>
    void FilterRow(Samples<rows, columns>& samples, size_t row, std::span<const int8_t> coefficients,
                   RowSums<columns> sums) const {
        // Add the rows above. They are final, so the innermost loop can be over samples, and be vectorised.
        const int8_t* coefficient = coefficients.data();
        for (size_t y = row - lag_; y < row; ++y) {
            for (size_t x = kMargin - lag_; x <= kMargin + lag_; ++x) {
                const int16_t factor = *coefficient++;
                for (size_t i = 0; i < sums.size(); ++i) sums[i] += samples[y][x + i] * factor;
            }
        }
        // Add the three neighbours to the left, from the nearest on. Each has to be filtered before.
        std::array<int32_t, kMargin> factors{};  // 0 for neighbours farther away than `lag_`
        std::reverse_copy(coefficient, coefficient + lag_, factors.begin());
        auto& line = samples[row];
        int32_t left1 = line[kMargin - 1], left2 = line[kMargin - 2], left3 = line[kMargin - 3];
        for (size_t i = 0; i < sums.size(); ++i) {
            const int32_t sum = sums[i] + left3 * factors[2] + left2 * factors[1] + left1 * factors[0];
            left3 = left2;
            left2 = left1;
            left1 = std::clamp(line[kMargin + i] + Round(sum, grain_.coefficientShift), least_, most_);
            line[kMargin + i] = static_cast<int16_t>(left1);
        }
    }

    const Av1GrainRecord& grain_;
    const size_t lag_;
    const int32_t least_, most_;  ///< the range of grain samples
};

/// Copies the samples from row and column `first` on into a template, whose rows the engine reads in groups.
template <size_t rows, size_t columns, typename Template>
void Pack(const Samples<rows, columns>& samples, size_t first, Template& destination) {
    size_t row = first;
    for (auto& group : destination) {
        for (auto& line : group.samples) {
            std::ranges::copy(std::span(samples[row++]).subspan(first), line.begin());
        }
    }
}

/// Fills in how strong the grain is at each sample value. The first `used` of `points` have the strength at
/// some values. It is interpolated between them and constant outside. Without points, there is no grain.
void FillScaling(std::span<const Point> points, size_t used, Av1GrainTables::Scaling& scaling) {
    points = points.first(std::min(used, points.size()));  // applications may claim to use more
    scaling.fill(0);
    if (points.empty()) return;
    std::fill_n(scaling.begin(), points.front()[0], points.front()[1]);
    for (size_t i = 0; i + 1 < points.size(); ++i) {
        const auto [from, start] = points[i];
        const auto [to, end] = points[i + 1];
        const int32_t width = to - from;
        if (width <= 0) continue;
        const int32_t slope = (end - start) * ((65536 + (width >> 1)) / width);  // 16 fractional bits
        for (int32_t x = 0; x < width; ++x) {
            scaling[static_cast<size_t>(from + x)] =
                static_cast<uint16_t>(start + ((x * slope + 32768) >> 16));
        }
    }
    std::fill(scaling.begin() + points.back()[0], scaling.end(), points.back()[1]);
}

void FillScalings(const Av1GrainRecord& grain, Av1GrainTables& tables) {
    FillScaling(grain.lumaPoints, grain.lumaPointCount, tables.lumaScaling);
    if (grain.chromaFromLuma) {
        tables.cbScaling = tables.crScaling = tables.lumaScaling;
    } else {
        FillScaling(grain.cbPoints, grain.cbPointCount, tables.cbScaling);
        FillScaling(grain.crPoints, grain.crPointCount, tables.crScaling);
    }
}

}  // namespace

void MakeGrain(const Av1GrainRecord& grain, Av1GrainTables& tables) {
    // The standard inverts these bits of the seed for chroma, so that the planes get different noise.
    constexpr uint16_t kCbSeed = 0xB524, kCrSeed = 0x49D8;
    // The standard takes no grain before these rows and columns.
    constexpr size_t kFirstLuma = 9, kFirstChroma = 6;
    // `kGaussianSequence` is for samples of 12 bits.
    const uint32_t shift = 4u - grain.bitDepthMinus8 + grain.scaleShift;
    const auto seedWith = [&](uint16_t bits) { return static_cast<uint16_t>(grain.seed ^ bits); };
    LumaSamples luma;
    ChromaSamples cb, cr;
    FillWithNoise(luma, grain.lumaPointCount > 0, grain.seed, shift);
    FillWithNoise(cb, grain.cbPointCount > 0 || grain.chromaFromLuma, seedWith(kCbSeed), shift);
    FillWithNoise(cr, grain.crPointCount > 0 || grain.chromaFromLuma, seedWith(kCrSeed), shift);
    // Make the noise as coarse as the film's, and copy the part of it that the engine uses.
    const GrainFilter filter(grain);
    filter.FilterLuma(luma);
    filter.FilterChroma(cb, luma, grain.cbCoefficients);
    filter.FilterChroma(cr, luma, grain.crCoefficients);
    Pack(luma, kFirstLuma, tables.luma);
    Pack(cb, kFirstChroma, tables.cb);
    Pack(cr, kFirstChroma, tables.cr);
    FillScalings(grain, tables);
}

}  // namespace mmd
