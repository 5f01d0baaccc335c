/*
 * Estimates how far the whole picture shifts between neighbouring frames and averages the lengths
 * of those shifts. For each pair of frames, FindUnrest works from pictures shrunk eightfold up to
 * full size. Each level starts from the motion found at the coarser one, and Refine corrects it by
 * least squares over the luma gradients. Only plane 0 of the frames is read.
 */
#include "steadiness.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace quality {
namespace {

struct Way {
    double x = 0, y = 0;
};

/// The luma, shrunk by a whole factor and blurred: a level of an image pyramid.
class SmallPicture {
public:
    SmallPicture(const sim::Frame& frame, uint32_t part)
        : width(static_cast<int32_t>(frame.width / part)),
          height(static_cast<int32_t>(frame.height / part)),
          lumas_(static_cast<size_t>(width * height)) {
        // Rows and columns that don't fill a whole block are left out: with a part of 8, a height
        // of 1084 gives 135 rows and drops the last 4.
        for (uint32_t y = 0; y < static_cast<uint32_t>(height) * part; ++y)
            for (uint32_t x = 0; x < static_cast<uint32_t>(width) * part; ++x)
                lumas_[size_t{y / part} * static_cast<uint32_t>(width) + x / part] +=
                    static_cast<float>(frame.planes[0][size_t{y} * frame.width + x]) /
                    static_cast<float>(part * part);
        // Step 1 blurs along the rows, a step of the width along the columns. Two passes of the
        // weights 1, 2, 1 act like one of 1, 4, 6, 4, 1.
        for (const int32_t step : {1, width, 1, width}) Soften(step);
    }
    double At(int32_t x, int32_t y) const {
        return lumas_[static_cast<size_t>(std::clamp(y, 0, height - 1) * width +
                                          std::clamp(x, 0, width - 1))];
    }
    double At(double x, double y) const {
        // A plain cast would round towards zero. For x = -0.25, floor gives left = -1 and the
        // weight 0.75, so weights stay between 0 and 1.
        const auto left = static_cast<int32_t>(std::floor(x)), top = static_cast<int32_t>(std::floor(y));
        return std::lerp(std::lerp(At(left, top), At(left + 1, top), x - left),
                         std::lerp(At(left, top + 1), At(left + 1, top + 1), x - left), y - top);
    }

    const int32_t width, height;

private:
    /// Blurs, as motion by fractions of a pixel can't be measured at hard edges.
    void Soften(int32_t step) {
        // Reads from a copy, as values that are already blurred would otherwise flow into their
        // neighbours.
        const std::vector<float> from = lumas_;
        for (size_t i = static_cast<size_t>(step); i + static_cast<size_t>(step) < from.size(); ++i)
            lumas_[i] =
                (from[i - static_cast<size_t>(step)] + 2 * from[i] + from[i + static_cast<size_t>(step)]) / 4;
    }

    std::vector<float> lumas_;
};

/// Refines an estimate of the global motion from the picture's gradients (the method of Lucas and Kanade).
void Refine(Way& way, const SmallPicture& from, const SmallPicture& to) {
    constexpr int kRounds = 6;
    constexpr double kMost = 40;  // steps of luma: more is something else that moves
    const int32_t margin = from.height / 8;
    for (int round = 0; round < kRounds; ++round) {
        // The tiny start values keep the determinant above zero in a flat picture, where the step
        // then becomes 0.
        double xx = 1e-6, xy = 0, yy = 1e-6, xt = 0, yt = 0;
        for (int32_t y = margin; y < from.height - margin; ++y)
            for (int32_t x = margin; x < from.width - margin; ++x) {
                const double difference = to.At(x + way.x, y + way.y) - from.At(x, y);
                if (std::abs(difference) > kMost) continue;
                const double across = (from.At(x + 1, y) - from.At(x - 1, y)) / 2,
                             down = (from.At(x, y + 1) - from.At(x, y - 1)) / 2;
                xx += across * across;
                xy += across * down;
                yy += down * down;
                xt += across * difference;
                yt += down * difference;
            }
        // Solves the two normal equations by Cramer's rule. The step is subtracted: if the picture
        // moved right by 1, the difference is about minus the gradient, so step.x is near -1 and
        // way.x grows by 1.
        const double all = xx * yy - xy * xy;
        const Way step{(yy * xt - xy * yt) / all, (xx * yt - xy * xt) / all};
        way.x -= step.x;
        way.y -= step.y;
        if (std::hypot(step.x, step.y) < 0.002) return;
    }
}

}  // namespace

double FindUnrest(std::span<const sim::Frame> film) {
    double sum = 0;
    // The film needs at least two frames, as the sum is divided by the number of pairs.
    for (size_t i = 1; i < film.size(); ++i) {
        constexpr uint32_t kCoarsest = 8;
        Way way;
        for (uint32_t part = kCoarsest; part != 0; part /= 2) {
            Refine(way, SmallPicture(film[i - 1], part), SmallPicture(film[i], part));
            // Motion is counted in pixels of the current level, so it doubles with the resolution:
            // 1.5 at part 8 becomes 3 at part 4 and 12 at part 1.
            if (part != 1) way = {2 * way.x, 2 * way.y};
        }
        sum += std::hypot(way.x, way.y);
    }
    return sum / static_cast<double>(film.size() - 1);
}

}  // namespace quality
