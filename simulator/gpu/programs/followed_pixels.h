#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "simulator/gpu/programs/moving_parts.h"
#include "simulator/gpu/shading/span.h"

namespace sim {

/// Luma of a missing line where things run across the picture, as tickers do, and only the field before is
/// known: that has it further right or left. Letters have stems at equal distances, so by changes alone some
/// speeds look as if nothing moved. Each line of a field lies between its neighbours in the other one also in
/// brightness, unless there is something finer.
class FollowedPixels {
public:
    /// There are at most four bytes for each item of a span.
    FollowedPixels(const NeighbourLine& before, const uint8_t* above, const uint8_t* below, uint32_t first,
                   uint32_t last, uint32_t width)
        : first_(first), count_(last - first), above_(above + first), below_(below + first) {
        Read(before.above, width, before_[0]);
        Read(before.line, width, before_[1]);
        Read(before.below, width, before_[2]);
        const uint32_t unmoved = Compare(before_, kMargin);
        if (unmoved >= kVisible * count_) FindWay(unmoved);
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
    static constexpr int kAll = 128;
    static constexpr uint32_t kMost = 4 * kSpan, kMargin = 12, kVisible = 2;
    static constexpr int kFurthest = 10;  ///< pixels from one field to the next
    using Padded = std::array<uint8_t, kMost + 2 * kMargin>;
    using Pixels = std::array<uint8_t, kMost>;
    using Before = std::array<Padded, 3>;

    /// With what lies beside the part that is wanted.
    void Read(const uint8_t* line, uint32_t width, Padded& part) const {
        for (uint32_t i = 0; i < count_ + 2 * kMargin; ++i)
            part[i] = line[std::min(std::max(first_ + i, kMargin) - kMargin, width - 1)];
    }
    /// What lies between each pixel and the next.
    static Padded Halve(const Padded& line) {
        Padded halves = line;
        for (size_t i = 1; i + 2 < line.size(); ++i)
            halves[i] = uint8_t(
                std::clamp((9 * (line[i] + line[i + 1]) - line[i - 1] - line[i + 2] + 8) >> 4, 0, 255));
        return halves;
    }
    static uint8_t Outside(uint8_t value, uint8_t least, uint8_t most) {
        return uint8_t(std::max(value, most) - most + least - std::min(value, least));
    }

    /// Takes the pixels where all that is known agrees, and much better than if nothing had moved.
    void Trust(const Pixels& pixels, const Pixels& errors, const Pixels& still) {
        constexpr uint32_t kReach = 6, kWindow = 2 * kReach + 1;
        constexpr float kGood = 6 * kWindow, kBad = 16 * kWindow;
        hasMoved_ = true;
        pixels_ = pixels;
        uint32_t moved = 0, unmoved = 0;
        const auto add = [&](uint32_t i, int sign) {
            moved += uint32_t(sign * errors[i]);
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

    uint8_t ErrorAt(const Before& before, uint32_t place, uint32_t i) const {
        const uint8_t up = before[0][place + i], own = before[1][place + i], down = before[2][place + i];
        const auto between = [](uint8_t value, uint8_t one, uint8_t other) {
            return Outside(value, std::min(one, other), std::max(one, other));
        };
        return uint8_t(std::min(
            between(own, above_[i], below_[i]) + between(above_[i], up, own) + between(below_[i], own, down),
            255));
    }
    uint32_t Compare(const Before& before, uint32_t place) const {
        uint32_t sum = 0;
        for (uint32_t i = 0; i < count_; ++i) sum += ErrorAt(before, place, i);
        return sum;
    }

    void FindWay(uint32_t unmoved) {
        uint32_t least = unmoved / 4 * 3, place = 0;
        const Before* from = nullptr;
        const auto look = [&](const Before& before, uint32_t at) {
            const uint32_t sum = Compare(before, at);
            if (sum >= least) return;
            least = sum;
            place = at;
            from = &before;
        };
        for (int way = -kFurthest; way <= kFurthest; ++way)
            if (way != 0) look(before_, uint32_t(int(kMargin) + way));
        if (!from) return;
        least = least / 9 * 8;
        const Before half{Halve(before_[0]), Halve(before_[1]), Halve(before_[2])};
        const uint32_t whole = place;
        look(half, whole - 1);
        look(half, whole);
        Pixels pixels, errors, still;
        for (uint32_t i = 0; i < count_; ++i) {
            pixels[i] = (*from)[1][place + i];
            errors[i] = ErrorAt(*from, place, i);
            still[i] = ErrorAt(before_, kMargin, i);
        }
        Trust(pixels, errors, still);
    }

    const uint32_t first_, count_;
    const uint8_t *const above_, *const below_;
    Before before_;
    bool hasMoved_ = false;
    Pixels parts_, pixels_;
};

}  // namespace sim
