#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>

#include "simulator/gpu/shading/span.h"

namespace sim {

/// Luma of the line that is missing between two lines of a field. Where an edge crosses them, pixels along it
/// are more alike than those above each other. All ways count, the more alike their pixels the more: in fine
/// textures none of them is right alone.
class CrossedLines {
public:
    struct Lines {
        const uint8_t *farAbove, *above, *below, *farBelow;
    };

    /// There are at most four bytes for each item of a span.
    CrossedLines(const Lines& lines, uint32_t first, uint32_t last, uint32_t width) {
        const uint32_t count = last - first;
        std::array<Padded, 4> parts;
        const std::array all{lines.farAbove, lines.above, lines.below, lines.farBelow};
        for (size_t line = 0; line < parts.size(); ++line)
            for (uint32_t i = 0; i < count + 2 * kMargin; ++i)
                parts[line][i] = all[line][std::min(std::max(first + i, kMargin) - kMargin, width - 1)];
        std::array<float, kMost> sums, weights;
        for (uint32_t i = 0; i < count; ++i) {
            // Where lines differ much, a curve through all four shows waves that aren't there.
            constexpr float kMostCurve = 3;
            const uint32_t x = kMargin + i;
            const int near = parts[1][x] + parts[2][x], far = parts[0][x] + parts[3][x];
            sums[i] = float(near) / 2 + std::clamp(float(near - far) / 16, -kMostCurve, kMostCurve);
        }
        Weigh(parts, 0, count, 1, weights);
        for (uint32_t i = 0; i < count; ++i) sums[i] *= weights[i];
        // Alone, few pixels are alike by chance on one of the ways.
        float trust = 0.1f;
        for (int way = 1; way <= kFurthest; ++way, trust *= 0.4f)
            for (const int each : {-way, way}) {
                std::array<float, kMost> more;
                Weigh(parts, each, count, trust, more);
                const uint8_t *const above = &parts[1][uint32_t(int(kMargin) + each)],
                                     *const below = &parts[2][uint32_t(int(kMargin) - each)];
                for (uint32_t i = 0; i < count; ++i) {
                    sums[i] += more[i] * float(above[i] + below[i]) / 2;
                    weights[i] += more[i];
                }
            }
        for (uint32_t i = 0; i < count; ++i) pixels_[i] = uint8_t(sums[i] / weights[i] + 0.5f);
    }
    uint8_t operator[](uint32_t i) const { return pixels_[i]; }

private:
    static constexpr uint32_t kMost = 4 * kSpan, kAround = 7, kMargin = 16;
    static constexpr int kFurthest = 3;
    static_assert(kAround + 3 * kFurthest <= kMargin);
    using Padded = std::array<uint8_t, kMost + 2 * kMargin>;

    /// By how much the pixels around each one differ from those that lie this way. An edge goes on in the
    /// lines beyond.
    static void Weigh(const std::array<Padded, 4>& lines, int way, uint32_t count, float trust,
                      std::array<float, kMost>& weights) {
        std::array<int, kMost + 2 * kAround> differences;
        const auto from = [&](size_t line, int ways) {
            return &lines[line][uint32_t(int(kMargin - kAround) + ways * way)];
        };
        const uint8_t *const farAbove = from(0, 3), *const above = from(1, 1), *const below = from(2, -1),
                             *const farBelow = from(3, -3);
        for (uint32_t i = 0; i < count + 2 * kAround; ++i)
            differences[i] = 2 * std::abs(above[i] - below[i]) + std::abs(farAbove[i] - above[i]) +
                             std::abs(farBelow[i] - below[i]);
        std::array<int, kMost> sums;
        int sum = 0;
        for (uint32_t i = 0; i < 2 * kAround; ++i) sum += differences[i];
        for (uint32_t i = 0; i < count; ++i) {
            sum += differences[i + 2 * kAround];
            sums[i] = sum;
            sum -= differences[i];
        }
        constexpr float kScale = 1.0f / (4 * (2 * kAround + 1)), kVisible = 2;
        for (uint32_t i = 0; i < count; ++i) {
            const float alike = 1 / (float(sums[i]) * kScale + kVisible), square = alike * alike;
            weights[i] = trust * square * square * square;
        }
    }

    std::array<uint8_t, kMost> pixels_;
};

}  // namespace sim
