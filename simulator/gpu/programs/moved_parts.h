#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include "simulator/gpu/programs/moving_parts.h"
#include "simulator/gpu/shading/span.h"

namespace sim {

/// How much of each byte of a missing line has to come from the lines beside it, of 128, where only the field
/// before is known. What differs since then is motion as far as it goes with the slopes of the scene. Else it
/// is detail that one field alone doesn't show, or where it is too much for that, a cut or a flash.
class MovedParts {
public:
    static constexpr int kAll = MovingParts::kAll;

    /// The lines beside the missing one are those of the present field. There are at most four bytes for each
    /// item of a span.
    MovedParts(const NeighbourLine& before, const uint8_t* above, const uint8_t* below, uint32_t first,
               uint32_t last, uint32_t width) {
        std::array<Sums, kMost + 2 * kReach> terms{};
        const uint32_t start = std::max(first, kReach + kStep) - kReach,
                       end = std::min(last + kReach, width - std::min(width, kStep));
        for (uint32_t x = start; x < end; ++x) terms[x + kReach - first] = Compare(before, above, below, x);
        Sums sums;
        for (uint32_t i = 0; i < 2 * kReach; ++i) sums.Add(terms[i], 1);
        for (uint32_t i = 0; i < last - first; ++i) {
            sums.Add(terms[i + 2 * kReach], 1);
            parts_[i] = sums.Part();
            sums.Add(terms[i], -1);
        }
    }
    int operator[](uint32_t i) const { return parts_[i]; }

private:
    static constexpr uint32_t kMost = 4 * kSpan, kReach = 14;
    static constexpr uint32_t kStep = 2;  ///< to the next byte of the same kind, also where U and V alternate

    /// Over the bytes around one; whole numbers, so that nothing is left of those that have gone.
    struct Sums {
        int change = 0, detail = 0;  // squares
        int across = 0, down = 0;    // slopes times change
        int acrossSquare = 0, downSquare = 0;

        void Add(const Sums& other, int sign) {
            change += sign * other.change, detail += sign * other.detail;
            across += sign * other.across, down += sign * other.down;
            acrossSquare += sign * other.acrossSquare, downSquare += sign * other.downSquare;
        }

        uint8_t Part() const {
            // Changes and slopes down count four times, those across eight times, details twice.
            constexpr float kFurthest = 1.5f;  // lines; no scene moves as far in a field and stays clear
            const auto explained = [](int product, int square) {
                return square == 0 ? 0 : float(product) * float(product) / float(square) / 16;
            };
            float moved = explained(across, acrossSquare);
            if (std::abs(float(down)) < kFurthest * float(downSquare)) moved += explained(down, downSquare);
            constexpr float kMostHidden = 18 * 18 * (2 * kReach + 1);
            const float changed = float(change) / 16, fine = float(detail) / 4,
                        hidden = std::min(changed, 2 * fine + kMostHidden);
            moved += changed - hidden;
            const float kept = 0.1f * (fine + hidden) + 1;
            return uint8_t(kAll * moved * moved / (moved * moved + kept * kept) + 0.5f);
        }
    };

    static Sums Compare(const NeighbourLine& before, const uint8_t* above, const uint8_t* below, uint32_t x) {
        const auto slope = [x](const uint8_t* line) { return line[x + kStep] - line[x - kStep]; };
        const int change = 2 * (above[x] + below[x] - before.line[x]) - before.above[x] - before.below[x];
        const int across = slope(before.line) + (slope(above) + slope(below)) / 2;
        const int down = 2 * (below[x] - above[x]);
        const int bend = 2 * before.line[x] - before.above[x] - before.below[x];
        return {change * change, bend * bend, change * across, change * down, across * across, down * down};
    }

    std::array<uint8_t, kMost> parts_;
};

}  // namespace sim
