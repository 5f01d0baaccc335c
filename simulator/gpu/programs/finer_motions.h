#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <unordered_map>

#include "simulator/gpu/programs/vectors.h"

namespace sim {

/// How two pictures differ where they are sloped: that tells how much farther something has gone than to
/// where they were compared. In pixels.
struct Slopes {
    float across = 0, both = 0, down = 0;  ///< squares
    float right = 0, below = 0;            ///< slopes by differences

    void Add(const Slopes& other) {
        across += other.across;
        both += other.both;
        down += other.down;
        right += other.right;
        below += other.below;
    }
    /// The same, had the pictures been compared so much nearer.
    Slopes From(float x, float y) const {
        Slopes moved = *this;
        moved.right += across * x + both * y;
        moved.below += both * x + down * y;
        return moved;
    }
    /// By how much the squares of differences grow if something goes so much farther.
    float RiseFor(float x, float y) const {
        return across * x * x + 2 * both * x * y + down * y * y - 2 * (right * x + below * y);
    }
};

/// What moves together goes by parts of a pixel that single blocks can't tell: vectors count halves.
class FinerMotions {
public:
    /// Vectors count 1 / `unit` pixel.
    explicit FinerMotions(int32_t unit) : unit_(unit) {}

    void Add(const Vector& motion, const Slopes& slopes) { slopes_[KeyOf(motion.x, motion.y)].Add(slopes); }

    /// Once all blocks are added.
    void Learn() {
        for (const auto& [key, own] : slopes_) {
            // Blocks with the same motion round it differently.
            const int32_t half = unit_ / 2, x = int16_t(key >> 16), y = int16_t(key);
            Slopes sum;
            for (int32_t v = -half; v <= half; v += half)
                for (int32_t u = -half; u <= half; u += half)
                    if (const auto near = slopes_.find(KeyOf(x + u, y + v)); near != slopes_.end())
                        sum.Add(near->second.From(float(u) / float(unit_), float(v) / float(unit_)));
            const float area = sum.across * sum.down - sum.both * sum.both;
            if (area <= 0) continue;
            const auto part = [&](float value) {
                return int16_t(std::lround(std::clamp(value / area, -0.5f, 0.5f) * float(unit_)));
            };
            farther_[key] = {part(sum.right * sum.down - sum.below * sum.both),
                             part(sum.below * sum.across - sum.right * sum.both)};
        }
    }

    /// A block's motion, as fine as is known, unless that suits this one less.
    Vector Refine(const Vector& motion, const Slopes& slopes) const {
        const auto found = farther_.find(KeyOf(motion.x, motion.y));
        if (found == farther_.end()) return motion;
        const auto [x, y] = found->second;
        if (slopes.RiseFor(float(x) / float(unit_), float(y) / float(unit_)) > 0) return motion;
        return {int16_t(motion.x + x), int16_t(motion.y + y)};
    }

private:
    static uint32_t KeyOf(int32_t x, int32_t y) { return uint32_t(x & 0xffff) << 16 | uint32_t(y & 0xffff); }

    const int32_t unit_;
    std::unordered_map<uint32_t, Slopes> slopes_{};
    std::unordered_map<uint32_t, Vector> farther_{};
};

}  // namespace sim
