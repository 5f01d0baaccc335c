/*
 * Corrects the chroma of a picture whose two chroma values are interleaved in one plane, using
 * luma as the guide. CorrectChroma copies both planes into float Fields of the same size, with
 * luma averaged down to one value per chroma pair, lets Correct work on them and writes the result
 * to the target as bytes. Correct first measures delay and noise, then treats the two chroma
 * fields alike: it shifts them back, smooths them if they are noisy, and sharpens them last. The
 * steps compare luma and chroma at equal coordinates, so all Fields of a run must have equal
 * dimensions.
 */
#include "simulator/gpu/programs/chroma_correction.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <utility>
#include <vector>

#include "programs/shaders/color_records.h"
#include "simulator/gpu/programs/plane_shader.h"

namespace sim {
namespace {

/// A value for each chroma sample of a plane. Beyond the edges, the nearest one counts.
struct Field {
    Field(int32_t across, int32_t down)
        : width(across), height(down), values(size_t(across) * size_t(down)) {}

    float& At(int32_t x, int32_t y) { return values[PlaceOf(x, y)]; }
    float At(int32_t x, int32_t y) const { return values[PlaceOf(x, y)]; }
    size_t PlaceOf(int32_t x, int32_t y) const {
        // Clamping needs a width and height of at least 1; CorrectChroma returns early for empty
        // pictures.
        return size_t(std::clamp(y, 0, height - 1)) * size_t(width) + size_t(std::clamp(x, 0, width - 1));
    }

    int32_t width, height;
    std::vector<float> values;
};

template <typename Change>
Field Join(Field one, const Field& other, Change change) {
    // Works in place on the copy `one`. Values are paired by index, so both fields need the same
    // width and height.
    std::ranges::transform(one.values, other.values, one.values.begin(), change);
    return one;
}
Field operator-(const Field& one, const Field& other) { return Join(one, other, std::minus()); }
Field operator*(const Field& one, const Field& other) { return Join(one, other, std::multiplies()); }

/// The mean of the square around each sample, `reach` samples in each direction.
Field Mean(const Field& field, int32_t reach) {
    // Averaging along rows and then along columns gives the mean of the square with far fewer
    // reads: for a reach of 3, 7 + 7 instead of 49. Each pass needs a separate target, since
    // neighbours still read the old values.
    Field rows = field, all = field;
    const auto average = [reach](const Field& from, Field& to, int32_t right, int32_t down) {
        ForEachBand(uint32_t(to.height), uint32_t(to.width), [&](uint32_t first, uint32_t last) {
            for (auto y = int32_t(first); y < int32_t(last); ++y)
                for (int32_t x = 0; x < to.width; ++x) {
                    float sum = 0;
                    for (int32_t i = -reach; i <= reach; ++i) sum += from.At(x + i * right, y + i * down);
                    to.At(x, y) = sum / float(2 * reach + 1);
                }
        });
    };
    average(field, rows, 1, 0);
    average(rows, all, 0, 1);
    return all;
}

using Colors = std::array<Field, 2>;

struct Delay {
    // Positive if chroma lies to the right of luma, negative if to the left.
    int32_t places = 0;
    float certainty = 0;  ///< from 0 to 1; gradual, so that the correction doesn't flicker
};

/// Finds by how many samples chroma is shifted to the right against luma, as tapes and cables delay it. Edges
/// that are steeper than their surroundings count most.
Delay FindDelay(const Colors& colors, const Field& luma) {
    constexpr int32_t kMost = 3, kBeside = 2, kMargin = kMost + kBeside + 1;
    std::array<double, 2 * kMost + 1> likely{};
    double all = 0;
    const auto slopeOf = [](const Field& field, int32_t x, int32_t y) {
        return std::fabs(field.At(x + 1, y) - field.At(x - 1, y));
    };
    for (int32_t y = 0; y < luma.height; ++y)
        for (int32_t x = kMargin; x < luma.width - kMargin; ++x) {
            // An edge with slope 40 between slopes of 10 counts 40 - (10 + 10) / 2 = 30. Where the
            // surroundings are steeper, the weight is negative and counts against the shifts that
            // fit there.
            const float beside = slopeOf(luma, x - kBeside, y) + slopeOf(luma, x + kBeside, y),
                        steepness = slopeOf(luma, x, y) - beside / 2;
            if (steepness == 0) continue;
            for (const Field& field : colors) {
                for (int32_t i = 0; i <= 2 * kMost; ++i)
                    likely[size_t(i)] += steepness * slopeOf(field, x + i - kMost, y);
                // Sums the unshifted products without their signs, as a scale against which the
                // best shift has to stand out.
                all += std::fabs(steepness) * slopeOf(field, x, y);
            }
        }
    const auto best = std::ranges::max_element(likely);
    // Zeroing the best entry makes the second call return the runner-up; the iterator remains
    // valid for finding the index below.
    const double most = std::exchange(*best, 0), next = std::ranges::max(likely);
    // With noise, or with coarsely compressed chroma, all shifts are equally probable.
    const auto certainty = [most](double other, double doubtful, double sure) {
        // A ratio of 1.05 between limits of 1.03 and 1.07 gives 0.5. The lower bound of 1 prevents
        // division by zero; pictures of up to 12 samples across have no sums at all and so get
        // certainty 0.
        return float(std::clamp((most / std::max(other, 1.0) - doubtful) / (sure - doubtful), 0.0, 1.0));
    };
    // Index 5 means a delay of 5 - 3 = 2 samples. The lower certainty counts, so the best shift
    // must beat both the runner-up and the overall sum.
    return {int32_t(best - likely.begin()) - kMost,
            std::min(certainty(next, 1.03, 1.07), certainty(all, 0.015, 0.035))};
}

/// Shifts chroma back by `delay` samples, `part` (0 to 1) of it.
Field MoveLeft(const Field& colors, int32_t delay, float part) {
    Field result = colors;
    for (int32_t y = 0; y < colors.height; ++y)
        for (int32_t x = 0; x < colors.width; ++x)
            result.At(x, y) = std::lerp(colors.At(x, y), colors.At(x + delay, y), part);
    return result;
}

/// Noise of the plane, measured in its quieter areas, so that objects don't count.
float FindNoise(const Field& colors) {
    constexpr int32_t kArea = 8;
    // The initial 0 keeps the list from being empty. With fewer than three areas, the quartile
    // index is 0 and the noise comes out as 0, so tiny pictures aren't smoothed.
    std::vector<float> areas{0};
    for (int32_t top = kArea; top + 2 * kArea <= colors.height; top += kArea)
        for (int32_t left = kArea; left + 2 * kArea <= colors.width; left += kArea) {
            float sum = 0;
            for (int32_t i = 0; i < kArea * kArea; ++i) {
                const int32_t x = left + i % kArea, y = top + i / kArea;
                // Difference from the mean of the four neighbours, which is zero on even
                // gradients, so these don't pass for noise.
                const float bend = colors.At(x, y) - (colors.At(x - 1, y) + colors.At(x + 1, y) +
                                                      colors.At(x, y - 1) + colors.At(x, y + 1)) /
                                                         4;
                sum += bend * bend;
            }
            areas.push_back(sum / (kArea * kArea));
        }
    const auto quiet = areas.begin() + std::ptrdiff_t(areas.size() / 4);
    std::ranges::nth_element(areas, quiet);
    return std::sqrt(*quiet);
}

/// Replaces each sample by the mean of neighbours with about the same luma.
Field TakeFromLikes(const Field& colors, const Field& luma, float level) {
    Field result = colors;
    for (int32_t y = 0; y < colors.height; ++y)
        for (int32_t x = 0; x < colors.width; ++x) {
            float sum = 0, weights = 0;
            for (int32_t i = 0; i < 9; ++i) {
                const int32_t column = x + i % 3 - 1, row = y + i / 3 - 1;
                const float difference = std::fabs(luma.At(column, row) - luma.At(x, y));
                // At level 5, a luma difference of 7 weighs 1 - 7 / 21 = 2/3, and one of 21 or
                // more nothing. The sample itself weighs 1, so the sum of weights can't be zero.
                const float weight = i == 4 ? 1 : std::max(1 - difference / (4 * level + 1), 0.0f);
                sum += weight * colors.At(column, row);
                weights += weight;
            }
            result.At(x, y) = sum / weights;
        }
    return result;
}

/// Adds luma's fine detail where chroma changes together with luma, but less sharply.
Field Sharpen(const Field& colors, const Field& luma, float strength) {
    constexpr int32_t kDetail = 1, kAround = 3, kNear = 2;
    constexpr float kNoise = 4;  // luma differences that small may be noise
    const Field coarseLuma = Mean(luma, kDetail), coarse = Mean(colors, kDetail);
    const Field detail = luma - coarseLuma, own = colors - coarse;
    const auto around = [](const Field& one, const Field& other) { return Mean(one * other, kAround); };
    const Field meanLuma = Mean(coarseLuma, kAround), mean = Mean(coarse, kAround);
    // Variances and covariance as the mean of products minus the product of means, over 7 by 7
    // samples. The fine details vary around zero, so their products are averaged without that
    // subtraction.
    const Field lumas = around(coarseLuma, coarseLuma) - meanLuma * meanLuma,
                both = around(coarseLuma, coarse) - meanLuma * mean,
                changes = around(coarse, coarse) - mean * mean, details = around(detail, detail),
                owns = around(detail, own);
    Field result = colors;
    ForEachBand(uint32_t(colors.height), uint32_t(colors.width), [&](uint32_t first, uint32_t last) {
        for (auto y = int32_t(first); y < int32_t(last); ++y)
            for (int32_t x = 0; x < colors.width; ++x) {
                const size_t i = colors.PlaceOf(x, y);
                // Chroma change per unit of luma change. With a luma variance of 100 and a
                // covariance of 26, it is 26 / 104 = 0.25; the added noise term keeps it small in
                // flat areas.
                const float slope = both.values[i] / (lumas.values[i] + kNoise);
                // Without a common trend there is nothing to add, and the division by `slope`
                // below would fail.
                if (slope == 0) continue;
                // Close to the squared correlation: near 1 where chroma follows luma, near 0 where
                // they change independently.
                const float together = slope * both.values[i] / (changes.values[i] + 0.5f);
                // Share of the expected detail that chroma already has; at 1 or more nothing is
                // added.
                const float present = owns.values[i] / (details.values[i] + kNoise / 4) / slope;
                float least = 255, most = 0;
                for (int32_t k = 0; k < (2 * kNear + 1) * (2 * kNear + 1); ++k) {
                    const float value =
                        colors.At(x + k % (2 * kNear + 1) - kNear, y + k / (2 * kNear + 1) - kNear);
                    least = std::min(least, value);
                    most = std::max(most, value);
                }
                const float missing = together * std::clamp(1 - present, 0.0f, 1.0f) * slope;
                // With `together` 0.5, `present` 0.2 and `slope` 0.25, `missing` is 0.1, so a luma
                // detail of 20 adds 2 at full strength. The limits from the 5 by 5 neighbourhood
                // prevent colours that don't occur nearby.
                result.values[i] =
                    std::clamp(colors.values[i] + strength * missing * detail.values[i], least, most);
            }
    });
    return result;
}

/// Corrects both chroma planes; `level` is from 0 to 10.
void Correct(Colors& colors, const Field& luma, float level) {
    constexpr float kFirst = 0.3f, kLastLevel = 10, kClean = 1.4f, kNoisy = 2;
    const float strength = std::min(level / kLastLevel, 1.0f);
    const auto [delay, certainty] = FindDelay(colors, luma);
    // Measured before the shift, whose blending of two samples would lower the noise. The noisier
    // plane decides for both.
    const float noise = std::max(FindNoise(colors[0]), FindNoise(colors[1]));
    // Fades smoothing in: noise of 1.7 gives a share of 0.5.
    const float share = std::clamp((noise - kClean) / (kNoisy - kClean), 0.0f, 1.0f);
    for (Field& field : colors) {
        // The shift comes first because the later steps relate chroma to luma at the same place.
        // At level 5 and full certainty, 0.65 of it is applied.
        if (delay != 0 && certainty > 0)
            field = MoveLeft(field, delay, std::lerp(kFirst, 1.0f, strength) * certainty);
        if (share > 0)
            field = Join(field, TakeFromLikes(field, luma, level),
                         [share](float own, float likes) { return std::lerp(own, likes, share); });
        field = Sharpen(field, luma, kFirst + strength);
    }
}

}  // namespace

void CorrectChroma(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::CorrectChroma>();
    const ByteRows luma = a.Plane(0), chroma = a.Plane(1), target = a.Plane(0, told.pitch);
    if (!a.AreValid()) return;
    // Memory outside the picture contains no chroma.
    const PlanePart part = PlanePart{0, 0, 4 * told.columns, told.rows}.CutTo(chroma).CutTo(target);
    // A chroma pair takes two bytes, so 480 columns of four bytes make 960 samples.
    const auto width = int32_t(part.right / 2), height = int32_t(part.bottom);
    if (width == 0 || height == 0) return;
    Field lumas(width, height);
    // The copies merely provide the size; the loop below overwrites their values.
    Colors colors{lumas, lumas};
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x) {
            lumas.At(x, y) = float(luma.At(2 * x, 2 * y) + luma.At(2 * x + 1, 2 * y) +
                                   luma.At(2 * x, 2 * y + 1) + luma.At(2 * x + 1, 2 * y + 1)) /
                             4;
            for (int32_t i = 0; i < 2; ++i) colors[size_t(i)].At(x, y) = chroma[y][2 * x + i];
        }
    // At level 0 the chroma is still written to the target, just without correction.
    if (told.level > 0) Correct(colors, lumas, float(told.level));
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < 2 * width; ++x) target[y][x] = ToByte(colors[size_t(x % 2)].At(x / 2, y));
}

}  // namespace sim
