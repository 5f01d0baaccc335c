/*
 * Turns pictures into numbers: their distance from a correct picture, the excess of steps at every
 * eighth pixel, and the swing of fine detail along a film. The first two depend on their arguments
 * alone. `Pulse` remembers the last ratio of detail, so pictures must be added in film order.
 */
#include "likeness.h"

#include <array>
#include <cmath>

namespace quality {
namespace {

/// The mean difference between pixels and the mean of their four neighbours.
double FineDetail(const sim::Frame& frame) {
    const std::vector<uint16_t>& luma = frame.planes[0];
    double sum = 0;
    for (uint32_t y = 1; y + 1 < frame.height; ++y)
        for (uint32_t x = 1; x + 1 < frame.width; ++x) {
            const size_t i = size_t{y} * frame.width + x;
            sum += std::abs(4 * luma[i] - luma[i - 1] - luma[i + 1] - luma[i - frame.width] -
                            luma[i + frame.width]);
        }
    // The border is left out, as its pixels lack a neighbour; frames need at least 3 x 3 pixels.
    return sum / (4.0 * (frame.width - 2) * (frame.height - 2));
}

}  // namespace

double Likeness(const sim::Frame& a, const sim::Frame& b, bool comparesChroma) {
    // Keeps the logarithm finite for equal pictures: 10 * log10(65025 / 0.01) is about 68.1.
    constexpr double kLeast = 0.01;
    double sum = 0, count = 0;
    for (size_t plane = comparesChroma ? 1 : 0; plane < (comparesChroma ? 3 : 1); ++plane) {
        for (size_t i = 0; i < a.planes[plane].size(); ++i) {
            const int difference = a.planes[plane][i] - b.planes[plane][i];
            sum += difference * difference;
        }
        count += static_cast<double>(a.planes[plane].size());
    }
    return 10 * std::log10(255.0 * 255 / (sum / count + kLeast));
}

double Blockiness(const sim::Frame& frame) {
    constexpr uint32_t kCodedBlock = 8;
    const std::vector<uint16_t>& luma = frame.planes[0];
    std::array<double, 2> sums{}, counts{};
    const auto add = [&](size_t pixel, size_t neighbour, bool isEdge) {
        sums[isEdge] += std::abs(luma[pixel] - luma[neighbour]);
        ++counts[isEdge];
    };
    for (uint32_t y = 1; y < frame.height; ++y)
        for (uint32_t x = 1; x < frame.width; ++x) {
            const size_t pixel = size_t{y} * frame.width + x;
            // Pixels 7 and 8 of a row lie on two sides of an edge, pixels 8 and 9 do not.
            add(pixel, pixel - 1, x % kCodedBlock == 0);
            add(pixel, pixel - frame.width, y % kCodedBlock == 0);
        }
    return sums[1] / counts[1] - sums[0] / counts[0];
}

void Pulse::Add(const sim::Frame& shown, const sim::Frame& truth) {
    const double detail = FineDetail(shown) / FineDetail(truth);
    // Zero means that no picture came before, so the first one only sets the base.
    if (last_ != 0) most_ = std::max(most_, std::abs(detail - last_));
    last_ = detail;
}

}  // namespace quality
