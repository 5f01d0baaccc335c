#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

// Detection of banding. If a video has too few levels, its smooth areas consist of flat areas with small
// steps between them, which look like contours. The programs examine it in blocks of a few pixels.

namespace sim {

/// Returns the height of the steps around block (`x`, `y`); 0 if there are none, or if there are many larger
/// ones as well. `rangeOf` returns the difference between the largest and smallest luma of a block and its
/// next pixels. The distance of the video's own levels is the height of the lowest step.
template <typename Ranges>
float FindContours(const Ranges& rangeOf, int64_t width, int64_t height, int64_t x, int64_t y,
                   float smallestStep) {
    constexpr float kLargestStep = 12;
    constexpr int64_t kReach = 3, kFewLarger = 3;  // at most one third of the blocks may have larger steps
    const int64_t left = std::max<int64_t>(x - kReach, 0), right = std::min<int64_t>(x + kReach, width - 1);
    const int64_t top = std::max<int64_t>(y - kReach, 0), bottom = std::min<int64_t>(y + kReach, height - 1);
    float step = kLargestStep + 1;
    for (int64_t row = top; row <= bottom; ++row)
        for (int64_t column = left; column <= right; ++column)
            if (const float range = rangeOf(column, row); range > 0) step = std::min(step, range);
    if (step < smallestStep || step > kLargestStep || rangeOf(x, y) > step) return 0;
    int64_t larger = 0;
    for (int64_t row = top; row <= bottom; ++row)
        for (int64_t column = left; column <= right; ++column) larger += rangeOf(column, row) > step;
    return kFewLarger * larger <= (right - left + 1) * (bottom - top + 1) ? step : 0;
}

/// The mean of a block and those around it for which `fits` is true. A block only counts together with the
/// one on the opposite side, so that gradients are kept.
template <typename Means, typename Fits>
float MeanAround(const Means& meanOf, const Fits& fits, int64_t width, int64_t height, int64_t x, int64_t y,
                 int64_t reach) {
    const int64_t across = std::min({reach, x, width - 1 - x}), down = std::min({reach, y, height - 1 - y});
    float sum = meanOf(x, y), count = 1;
    for (int64_t i = 0; i <= down; ++i)
        for (int64_t j = i == 0 ? 1 : -across; j <= across; ++j) {
            if (!fits(x + j, y + i) || !fits(x - j, y - i)) continue;
            sum += meanOf(x + j, y + i) + meanOf(x - j, y - i);
            count += 2;
        }
    return sum / count;
}

/// Interpolates the means of the four nearest 4 x 4 blocks at a pixel. Blocks whose mean differs from the
/// pixel's own block by more than `most` are beyond an edge, and don't count.
template <typename Means>
float MeanAt(const Means& meanOf, int64_t x, int64_t y, float most) {
    const float left = (float(x) - 1.5f) / 4, top = (float(y) - 1.5f) / 4, own = meanOf(x / 4, y / 4);
    const auto column = int64_t(std::floor(left)), row = int64_t(std::floor(top));
    const float right = left - float(column), down = top - float(row);
    float sum = 0, weights = 0;
    for (int64_t i = 0; i < 4; ++i) {
        const float mean = meanOf(column + i % 2, row + i / 2);
        if (std::fabs(mean - own) > most) continue;
        const float weight = (i % 2 == 0 ? 1 - right : right) * (i / 2 == 0 ? 1 - down : down);
        sum += weight * mean;
        weights += weight;
    }
    return weights > 0 ? sum / weights : own;
}

/// Returns by how much a pixel changes towards the smoothed picture, whose difference is `change`; `strength`
/// is from 0 to 1. Rounding to levels causes at most half a step, so larger differences are picture content.
inline float FillContour(float change, float step, float strength) {
    const float surplus = std::max(std::fabs(change) - step / 2, 0.0f);
    return std::sqrt(strength) * std::clamp(change, -step / 2, step / 2) * std::max(1 - surplus / step, 0.0f);
}

}  // namespace sim
