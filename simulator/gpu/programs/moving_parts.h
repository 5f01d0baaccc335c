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
        constexpr uint32_t kReach = 4, kWindow = 2 * kReach + 1;
        std::array<int16_t, kMost + 2 * kReach> motions, bends;
        const uint32_t count = last - first;
        for (uint32_t i = 0; i < count + 2 * kReach; ++i) {
            const uint32_t x = std::clamp(first + i, kReach, width + kReach - 1) - kReach;
            motions[i] = int16_t(motionAt(x));
            bends[i] = int16_t(std::abs(2 * near.line[x] - near.above[x] - near.below[x]));
        }
        int motion = 0, bend = 0;
        for (uint32_t i = 0; i < kWindow - 1; ++i) {
            motion += motions[i];
            bend += bends[i];
        }
        for (uint32_t i = 0; i < count; ++i) {
            motion += motions[i + kWindow - 1];
            bend += bends[i + kWindow - 1];
            constexpr float kBends = 2;
            const float moved = float(motion) * float(motion), bent = kBends * float(bend) * float(bend);
            parts_[i] = uint8_t(std::min(float(motions[i + kReach]), moved / (moved + bent + 1) * kAll));
            motion -= motions[i];
            bend -= bends[i];
        }
    }
    int operator[](uint32_t i) const { return parts_[i]; }

private:
    static constexpr uint32_t kMost = 4 * kSpan;

    std::array<uint8_t, kMost> parts_;
};

}  // namespace sim
