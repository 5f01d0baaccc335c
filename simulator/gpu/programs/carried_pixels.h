#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "simulator/gpu/shading/span.h"

namespace sim {

/// Luma of a missing line where things run across the picture, as tickers do: the neighbouring fields have it
/// further right and further left. Letters have stems at equal distances, so by changes alone some speeds
/// look as if nothing moved.
class CarriedPixels {
public:
    /// Of the neighbouring fields the missing line, of the present one those beside it.
    struct Lines {
        const uint8_t *before, *after, *above, *below;
    };

    /// There are at most four bytes for each item of a span.
    CarriedPixels(const Lines& lines, uint32_t first, uint32_t last, uint32_t width) : count_(last - first) {
        for (uint32_t i = 0; i < count_ + 2 * kMargin; ++i) {
            const uint32_t x = std::min(std::max(first + i, kMargin) - kMargin, width - 1);
            before_[i] = lines.before[x];
            after_[i] = lines.after[x];
        }
        for (uint32_t i = 0; i < count_; ++i) {
            const auto [least, most] = std::minmax(lines.above[first + i], lines.below[first + i]);
            least_[i] = least;
            most_[i] = most;
        }
        const uint32_t unmoved = Compare(&before_[kMargin], &after_[kMargin]);
        if (unmoved < kVisible * count_) return;
        FindWay(unmoved);
        if (hasMoved_) Trust();
    }

    /// `other` is what the pixel is by all other signs.
    uint8_t Join(uint32_t i, uint8_t other) const {
        if (!hasMoved_ || parts_[i] == 0) return other;
        constexpr int kClear = 16;  // small differences say nothing
        const int change = pixels_[i] - other, clear = std::min(std::abs(change), kClear);
        const int part = parts_[i] * clear * clear / (kClear * kClear);
        return uint8_t(other + change * part / kAll);
    }

private:
    static constexpr uint32_t kMost = 4 * kSpan, kMargin = 12, kReach = 6, kVisible = 2;
    static constexpr int kAll = 128, kFurthest = 10;  ///< pixels from one field to the next
    using Padded = std::array<uint8_t, kMost + 2 * kMargin>;
    using Pixels = std::array<uint8_t, kMost>;

    struct Joined {
        uint8_t mean, change, outside;
        uint8_t Error() const { return uint8_t(std::min(change + outside, 255)); }
    };
    /// The pixel as both fields have it. It has to be the same in both, and to lie between the lines beside
    /// it.
    Joined JoinFields(uint8_t before, uint8_t after, uint32_t i) const {
        const auto mean = uint8_t((before + after + 1) / 2);
        return {mean, uint8_t(std::max(before, after) - std::min(before, after)),
                uint8_t(std::max(mean, most_[i]) - most_[i] + least_[i] - std::min(mean, least_[i]))};
    }
    uint32_t Compare(const uint8_t* before, const uint8_t* after) const {
        uint32_t sum = 0;
        for (uint32_t i = 0; i < count_; ++i) {
            const Joined joined = JoinFields(before[i], after[i], i);
            sum += joined.change;
            sum += joined.outside;
        }
        return sum;
    }

    void FindWay(uint32_t unmoved) {
        uint32_t least = unmoved / 4 * 3;
        const uint8_t *before = nullptr, *after = nullptr;
        const auto look = [&](const uint8_t* one, const uint8_t* other) {
            const uint32_t sum = Compare(one, other);
            if (sum >= least) return;
            least = sum;
            before = one;
            after = other;
        };
        for (int way = -kFurthest; way <= kFurthest; ++way)
            if (way != 0) look(&before_[uint32_t(int(kMargin) + way)], &after_[uint32_t(int(kMargin) - way)]);
        if (!before) return;
        hasMoved_ = true;
        // Halfway between pixels everything is a little softer.
        least = least / 9 * 8;
        const Padded halfBefore = Halve(before_), halfAfter = Halve(after_);
        const ptrdiff_t way = before - before_.data(), back = after - after_.data();
        look(&halfBefore[size_t(way - 1)], &halfAfter[size_t(back)]);
        look(&halfBefore[size_t(way)], &halfAfter[size_t(back - 1)]);
        for (uint32_t i = 0; i < count_; ++i) {
            const Joined joined = JoinFields(before[i], after[i], i);
            pixels_[i] = joined.mean;
            errors_[i] = joined.Error();
        }
    }

    /// What lies between each pixel and the next.
    static Padded Halve(const Padded& line) {
        Padded halves = line;
        for (size_t i = 1; i + 2 < line.size(); ++i)
            halves[i] = uint8_t(
                std::clamp((9 * (line[i] + line[i + 1]) - line[i - 1] - line[i + 2] + 8) >> 4, 0, 255));
        return halves;
    }

    /// Where both fields agree, and much better than if nothing had moved.
    void Trust() {
        constexpr uint32_t kWindow = 2 * kReach + 1;
        constexpr float kGood = 6 * kWindow, kBad = 16 * kWindow;
        Pixels still;
        for (uint32_t i = 0; i < count_; ++i)
            still[i] = JoinFields(before_[kMargin + i], after_[kMargin + i], i).Error();
        uint32_t moved = 0, unmoved = 0;
        const auto add = [&](uint32_t i, int sign) {
            moved += uint32_t(sign * errors_[i]);
            unmoved += uint32_t(sign * still[i]);
        };
        for (uint32_t i = 0; i < std::min(kReach, count_); ++i) add(i, 1);
        for (uint32_t i = 0; i < count_; ++i) {
            if (i + kReach < count_) add(i + kReach, 1);
            const float good = std::clamp((kBad - float(moved)) / (kBad - kGood), 0.0f, 1.0f),
                        better = std::clamp(3 * (float(unmoved) - 4 * float(moved) - kVisible * kWindow) /
                                                (float(unmoved) + 1),
                                            0.0f, 1.0f);
            parts_[i] = uint8_t(kAll * good * better);
            if (i >= kReach) add(i - kReach, -1);
        }
    }

    const uint32_t count_;
    bool hasMoved_ = false;
    Padded before_, after_;
    Pixels least_, most_, parts_;
    Pixels pixels_, errors_;
};

}  // namespace sim
