#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>

#include "simulator/gpu/shading/span.h"

namespace sim {

/// A line of a neighbouring field, with those above and below it there.
struct NeighbourLine {
    const uint8_t* line = nullptr;
    const uint8_t* above = nullptr;
    const uint8_t* below = nullptr;
};

/// A byte of a missing line by both neighbouring fields. Halves go towards the lines beside it: in smooth
/// areas always up would give fields with even lines another look than those with odd ones.
inline int MeanOfFields(int before, int after, int above, int below) {
    const int sum = before + after;
    return (sum + (above + below > sum ? 1 : 0)) / 2;
}

/// How much of each byte of a missing line has to come from the lines beside it, of 128. As long as things
/// move less than lines differ from each other, the neighbouring fields are nearer to the truth.
class MovingParts {
public:
    static constexpr int kAll = 128;

    /// `motionAt` tells eight times by how much fields differ at a byte. There are at most four for each item
    /// of a span.
    template <typename MotionAt>
    MovingParts(const NeighbourLine& near, uint32_t first, uint32_t last, uint32_t width,
                const MotionAt& motionAt) {
        constexpr uint32_t kReach = 6, kWindow = 2 * kReach + 1;
        std::array<int, kMost + 2 * kReach> motions{}, bends{};
        const uint32_t count = last - first, end = std::min(last + kReach, width);
        for (size_t x = std::max(first, kReach) - kReach; x < end; ++x) {
            motions[x + kReach - first] = motionAt(x);
            bends[x + kReach - first] = 2 * near.line[x] - near.above[x] - near.below[x];
        }
        // Sums of squares over the bytes around each one.
        std::array<float, kMost> moved, bent;
        int motion = 0, bend = 0;
        for (uint32_t i = 0; i < count + kWindow - 1; ++i) {
            motion += motions[i] * motions[i];
            bend += bends[i] * bends[i];
            if (i + 1 < kWindow) continue;
            const uint32_t start = i + 1 - kWindow;
            moved[start] = float(motion);
            bent[start] = float(bend);
            motion -= motions[start] * motions[start];
            bend -= bends[start] * bends[start];
        }
        for (uint32_t i = 0; i < count; ++i) {
            // What stands still stays whole also beside things that move.
            constexpr int kClear = 4;
            constexpr float kBends = 17;
            const auto cube = [](float x) { return x * x * x; };
            const float change = cube(moved[i]), detail = cube(kBends * bent[i]);
            parts_[i] =
                uint8_t(std::min(float(kClear * motions[i + kReach]), change / (change + detail + 1) * kAll));
        }
    }
    int operator[](uint32_t i) const { return parts_[i]; }

private:
    static constexpr uint32_t kMost = 4 * kSpan;

    std::array<uint8_t, kMost> parts_;
};

}  // namespace sim
