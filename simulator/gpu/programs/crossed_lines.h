#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>

#include "simulator/gpu/shading/span.h"

namespace sim {

/// Luma of the line that is missing between two lines of a field. Where an edge crosses them, pixels along it
/// are more alike than those above each other.
class CrossedLines {
public:
    struct Lines {
        const uint8_t *farAbove, *above, *below, *farBelow;
    };

    /// There are at most four bytes for each item of a span.
    CrossedLines(const Lines& lines, uint32_t first, uint32_t last, uint32_t width) {
        const uint32_t count = last - first;
        Padded above, below;
        for (uint32_t i = 0; i < count + 2 * kMargin; ++i) {
            const uint32_t x = std::min(std::max(first + i, kMargin) - kMargin, width - 1);
            above[i] = lines.above[x];
            below[i] = lines.below[x];
        }
        std::array<int, kMost> straight, least;
        std::array<int8_t, kMost> ways{};
        Compare(above, below, 0, count, straight);
        least = straight;
        for (int way = 1; way <= kFurthest; ++way)
            for (const int each : {-way, way}) {
                std::array<int, kMost> sums;
                Compare(above, below, each, count, sums);
                // Fine textures are alike here and there; edges become so step by step.
                for (uint32_t i = 0; i < count; ++i)
                    if (sums[i] < least[i] && std::abs(ways[i]) >= way - 1) {
                        least[i] = sums[i];
                        ways[i] = int8_t(each);
                    }
            }
        // How clear it is, of 128, from where edges are a fifth more alike. Whole numbers are slow to divide.
        std::array<int, kMost> clear;
        for (uint32_t i = 0; i < count; ++i)
            clear[i] = std::max(
                int(float(160 * (straight[i] - least[i])) / float(straight[i] + int{kAround})) - 32, 0);
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t x = first + i, middle = i + kMargin;
            const int near = lines.above[x] + lines.below[x], far = lines.farAbove[x] + lines.farBelow[x];
            const int curve = std::clamp((9 * near - far + 8) >> 4, 0, 255);
            const int along =
                (above[uint32_t(int(middle) + ways[i])] + below[uint32_t(int(middle) - ways[i])] + 1) / 2;
            pixels_[i] = uint8_t(curve + (along - curve) * clear[i] / 128);
        }
    }
    uint8_t operator[](uint32_t i) const { return pixels_[i]; }

private:
    static constexpr uint32_t kMost = 4 * kSpan, kAround = 5, kMargin = 8;
    static constexpr int kFurthest = kMargin - kAround;
    using Padded = std::array<uint8_t, kMost + 2 * kMargin>;

    /// How much the pixels around each one differ from those that lie this way.
    static void Compare(const Padded& above, const Padded& below, int way, uint32_t count,
                        std::array<int, kMost>& sums) {
        std::array<int, kMost + 2 * kAround> differences;
        const uint8_t* const from = &above[uint32_t(kFurthest + way)];
        const uint8_t* const to = &below[uint32_t(kFurthest - way)];
        for (uint32_t i = 0; i < count + 2 * kAround; ++i) differences[i] = std::abs(from[i] - to[i]);
        int sum = 0;
        for (uint32_t i = 0; i < 2 * kAround; ++i) sum += differences[i];
        for (uint32_t i = 0; i < count; ++i) {
            sum += differences[i + 2 * kAround];
            sums[i] = sum;
            sum -= differences[i];
        }
    }

    std::array<uint8_t, kMost> pixels_;
};

}  // namespace sim
