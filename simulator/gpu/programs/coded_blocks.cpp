/*
 * Rates compression noise by adding up how sharply luma bends at each of the eight positions
 * within a block, across and down. If position 0, where blocks meet, stands out from the median
 * position, the picture counts as coded. This presumes that the grid of blocks starts at the
 * picture's top left corner.
 */
#include "simulator/gpu/programs/coded_blocks.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <vector>

namespace sim {
namespace {

constexpr uint32_t kCodedSide = 8;
using Bends = std::array<uint64_t, kCodedSide>;

/// How much larger bends are where blocks meet than elsewhere. In clean films all places are alike.
float FindBlockEdges(const Bends& bends) {
    Bends sorted = bends;
    std::ranges::nth_element(sorted, sorted.begin() + kCodedSide / 2);
    // Bends of 150 against a median of 100 give 0.5. The lower limit of 1 avoids division by zero
    // in flat pictures, which give -1.
    return float(bends[0]) / float(std::max<uint64_t>(sorted[kCodedSide / 2], 1)) - 1;
}

}  // namespace

float FindCodingNoise(const ByteRows& luma) {
    const uint32_t width = luma.Width() / kCodedSide * kCodedSide,
                   height = luma.Height() / kCodedSide * kCodedSide;
    // Without a block inside the border there is nothing to measure, and the result is the
    // highest.
    if (width <= 2 * kCodedSide || height <= 2 * kCodedSide) return 1;
    std::vector<uint32_t> columns(width);
    Bends across{}, down{};
    // Leaving out the outer blocks keeps x - 2 and y - 2 inside the picture, and gives all eight
    // positions equally many samples.
    for (uint32_t y = kCodedSide; y < height - kCodedSide; ++y) {
        const uint8_t *const own = luma[y], *const above = luma[int64_t{y} - 1],
                             *const further = luma[int64_t{y} - 2], *const below = luma[int64_t{y} + 1];
        const auto bend = [](int before, int last, int next, int after) {
            constexpr int kLargest = 24;  // others are things in the picture
            // An even slope gives 0, whereas a step such as 10, 10, 14, 14 gives 3 * 4 - 4 = 8.
            return uint32_t(std::min(std::abs(3 * (next - last) - (after - before)), kLargest));
        };
        uint32_t sum = 0;
        for (uint32_t x = kCodedSide; x < width - kCodedSide; ++x) {
            columns[x] += bend(own[x - 2], own[x - 1], own[x], own[x + 1]);
            sum += bend(further[x], above[x], own[x], below[x]);
        }
        down[y % kCodedSide] += sum;
    }
    for (uint32_t x = 0; x < width; ++x) across[x % kCodedSide] += columns[x];
    constexpr float kClean = 0.08f, kCoded = 0.4f;
    // Edges in one direction are enough. A value of 0.24 lies halfway between the limits and gives
    // 0.5.
    const float edges = std::max(FindBlockEdges(across), FindBlockEdges(down));
    return std::clamp((edges - kClean) / (kCoded - kClean), 0.0f, 1.0f);
}

}  // namespace sim
