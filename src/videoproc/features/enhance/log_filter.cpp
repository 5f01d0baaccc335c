/*
 * Samples a Laplacian of Gaussian on a square grid, then shifts and scales it.
 */
#include "videoproc/features/enhance/log_filter.h"

#include <cmath>
#include <numeric>

namespace mmd {

LogFilter BuildLogFilter(float sigma) {
    constexpr int kReach = kLogFilterSide / 2;
    const double square = double{sigma} * sigma;
    LogFilter filter;
    size_t next = 0;
    for (int y = -kReach; y <= kReach; ++y)
        for (int x = -kReach; x <= kReach; ++x) {
            const double distance = x * x + y * y;
            // Negative nearer than sqrt(2) * sigma, positive beyond: for sigma 1, -2 at the centre
            // and 0.27 two pixels away. Sigma mustn't be 0.
            filter[next++] = static_cast<float>((distance - 2 * square) / (square * square) *
                                                std::exp(-distance / (2 * square)));
        }
    // The cut-off samples don't cancel out exactly, so flat areas would give a response.
    const float mean =
        std::accumulate(filter.begin(), filter.end(), 0.0f) / static_cast<float>(filter.size());
    float size = 0;
    for (float& weight : filter) {
        weight -= mean;
        size += std::fabs(weight);
    }
    for (float& weight : filter) weight /= size;
    return filter;
}

}  // namespace mmd
