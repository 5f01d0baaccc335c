#include "simulator/gpu/programs/surroundings.h"

#include <algorithm>
#include <cmath>

#include "simulator/gpu/shading/dispatch.h"

namespace sim {
namespace {

/// How much a picture bends from pixels to those one, two and four further on both sides: sums of squares.
using Bends = std::array<float, 3>;
constexpr uint32_t kFurthest = 4;

/// Across and down.
template <int kDistance>
float AddBends(const ByteRows& picture, uint32_t first, uint32_t last, int64_t y) {
    const uint8_t *const own = picture[y], *const above = picture[y - kDistance],
                         *const below = picture[y + kDistance];
    int32_t sum = 0;
    for (uint32_t x = first; x < last; ++x) {
        const int across = 2 * own[x] - own[x - kDistance] - own[x + kDistance];
        const int down = 2 * own[x] - above[x] - below[x];
        sum += across * across + down * down;
    }
    return float(sum);
}

/// Softness takes the finest waves first. Those of twice the length tell how many there should be.
float FindPart(const Bends& bends) {
    const auto& [near, far, further] = bends;
    if (far == 0 || further == 0) return 0;
    const float fine = std::sqrt(near / far), coarse = std::min(std::sqrt(far / further), 0.7f);
    constexpr float kFirst = 0.147f, kStep = 0.0218f;
    constexpr std::array kParts{5.5f, 3.3f, 1.5f, 1.4f, 1.4f, 0.85f, 0.05f, 0.0f};
    const float place =
        std::clamp((fine - 0.32f * coarse - kFirst) / kStep, 0.0f, float(kParts.size()) - 1.001f);
    const auto index = size_t(place);
    return std::lerp(kParts[index], kParts[index + 1], place - float(index));
}

}  // namespace

Softness::Softness(const ByteRows& picture)
    : across_((picture.Width() + kArea - 1) / kArea),
      down_((picture.Height() + kArea - 1) / kArea),
      parts_(size_t{across_} * down_) {
    if (picture.Width() <= 2 * kFurthest || picture.Height() <= 2 * kFurthest) return;
    std::vector<Bends> areas(parts_.size());
    constexpr uint32_t kStep = 4;  // of rows, as these tell enough
    ForEachBand(down_, picture.Width(), [&](uint32_t begin, uint32_t end) {
        const auto place = [](uint32_t pixel, uint32_t size) {
            return std::clamp(pixel, kFurthest, size - kFurthest);
        };
        for (uint32_t y = place(begin * kArea, picture.Height()); y < place(end * kArea, picture.Height());
             y += kStep)
            for (uint32_t column = 0; column < across_; ++column) {
                const uint32_t first = place(column * kArea, picture.Width()),
                               last = place((column + 1) * kArea, picture.Width());
                auto& [near, far, further] = areas[size_t{y / kArea} * across_ + column];
                near += AddBends<1>(picture, first, last, y);
                far += AddBends<2>(picture, first, last, y);
                further += AddBends<4>(picture, first, last, y);
            }
    });

    // Few pixels tell little.
    constexpr uint32_t kReach = 2;
    for (uint32_t y = 0; y < down_; ++y)
        for (uint32_t x = 0; x < across_; ++x) {
            Bends all{};
            for (uint32_t row = std::max(y, kReach) - kReach; row <= std::min(y + kReach, down_ - 1); ++row)
                for (uint32_t column = std::max(x, kReach) - kReach;
                     column <= std::min(x + kReach, across_ - 1); ++column)
                    for (size_t i = 0; i < all.size(); ++i)
                        all[i] += areas[size_t{row} * across_ + column][i];
            parts_[size_t{y} * across_ + x] = FindPart(all);
        }
}

bool Softness::Read(uint32_t x, uint32_t y, std::span<float> parts) const {
    // Pixels lie between the middles of the areas before and after this place.
    const auto find = [](uint32_t pixel) { return (pixel + kArea / 2) / kArea; };
    const auto partOfWay = [](uint32_t pixel) {
        return (float((pixel + kArea / 2) % kArea) + 0.5f) / float(kArea);
    };
    const auto nearest = [](uint32_t place, uint32_t count) { return std::clamp(place, 1u, count) - 1; };
    const float *const above = &parts_[size_t{nearest(find(y), down_)} * across_],
                       *const below = &parts_[size_t{nearest(find(y) + 1, down_)} * across_];
    const auto at = [&](uint32_t place) {
        const uint32_t column = nearest(place, across_);
        return std::lerp(above[column], below[column], partOfWay(y));
    };
    bool isSoft = false;
    const auto count = uint32_t(parts.size());
    for (uint32_t i = 0; i < count;) {
        const uint32_t place = find(x + i), end = std::min(place * kArea + kArea / 2 - x, count);
        const float from = at(place), step = (at(place + 1) - from) / float(kArea);
        const float first = from + step * (partOfWay(x + i) * float(kArea));
        isSoft = isSoft || first > 0 || step > 0;
        for (const uint32_t begin = i; i < end; ++i) parts[i] = first + step * float(i - begin);
    }
    return isSoft;
}

Surroundings::Surroundings(const ByteRows& picture, uint32_t x, uint32_t y, uint32_t count) {
    struct Column {
        std::array<uint8_t, kMost + 2> least, most;
        std::array<uint16_t, kMost + 2> sum;  // of the pixels above and below, and twice the own one
    };
    count = std::min(count, kMost);
    Column columns;
    const uint8_t *const above = picture[int64_t{y} - 1], *const own = picture[y],
                         *const below = picture[int64_t{y} + 1];
    const auto add = [&](uint32_t i, uint32_t column) {
        const uint8_t a = above[column], b = own[column], c = below[column];
        columns.least[i] = std::min(std::min(a, b), c);
        columns.most[i] = std::max(std::max(a, b), c);
        columns.sum[i] = uint16_t(a + 2 * b + c);
    };
    add(0, std::max(x, 1u) - 1);
    for (uint32_t i = 0; i < count; ++i) add(i + 1, x + i);
    add(count + 1, std::min(x + count, picture.Width() - 1));

    for (uint32_t i = 0; i < count; ++i) {
        const auto& [lows, highs, sums] = columns;
        least[i] = std::min(std::min(lows[i], lows[i + 1]), lows[i + 2]);
        most[i] = std::max(std::max(highs[i], highs[i + 1]), highs[i + 2]);
        const int sum = sums[i] + 2 * sums[i + 1] + sums[i + 2];
        differences[i] = float(16 * own[x + i] - sum) / 16;
    }
}

}  // namespace sim
