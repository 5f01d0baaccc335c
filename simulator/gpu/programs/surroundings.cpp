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
float FindFineness(const Bends& bends) {
    const auto& [near, far, further] = bends;
    return (std::log(near / far) - 0.2f * std::log(far / further)) / 2;
}

}  // namespace

float FindSoftness(const ByteRows& picture) {
    if (picture.Width() <= 2 * kFurthest || picture.Height() <= 2 * kFurthest) return 0;
    constexpr uint32_t kArea = 16;  // pixels each way
    const uint32_t across = (picture.Width() + kArea - 1) / kArea,
                   down = (picture.Height() + kArea - 1) / kArea;
    std::vector<Bends> areas(size_t{across} * down);
    constexpr uint32_t kStep = 4;  // of rows, as these tell enough
    ForEachBand(down, picture.Width(), [&](uint32_t begin, uint32_t end) {
        const auto place = [](uint32_t pixel, uint32_t size) {
            return std::clamp(pixel, kFurthest, size - kFurthest);
        };
        for (uint32_t y = place(begin * kArea, picture.Height()); y < place(end * kArea, picture.Height());
             y += kStep)
            for (uint32_t column = 0; column < across; ++column) {
                const uint32_t first = place(column * kArea, picture.Width()),
                               last = place((column + 1) * kArea, picture.Width());
                auto& [near, far, further] = areas[size_t{y / kArea} * across + column];
                near += AddBends<1>(picture, first, last, y);
                far += AddBends<2>(picture, first, last, y);
                further += AddBends<4>(picture, first, last, y);
            }
    });

    // Few pixels tell little, and flat places nothing.
    constexpr uint32_t kReach = 2;
    constexpr float kLeast = 8 * float(kArea * kArea / kStep);
    std::vector<float> found;
    for (uint32_t y = 0; y < down; ++y)
        for (uint32_t x = 0; x < across; ++x) {
            Bends all{};
            float count = 0;
            for (uint32_t row = std::max(y, kReach) - kReach; row <= std::min(y + kReach, down - 1); ++row)
                for (uint32_t column = std::max(x, kReach) - kReach;
                     column <= std::min(x + kReach, across - 1); ++column) {
                    for (size_t i = 0; i < all.size(); ++i) all[i] += areas[size_t{row} * across + column][i];
                    ++count;
                }
            if (all[0] > 0 && all[1] > kLeast * count && all[2] > 0) found.push_back(FindFineness(all));
        }
    if (found.size() <= areas.size() / 16) return 0;
    const auto sharp = found.begin() + ptrdiff_t(found.size() * 4 / 5);
    std::ranges::nth_element(found, sharp);

    constexpr float kFirst = -0.96f, kNext = 0.045f;
    constexpr std::array kSoftness{1.1f, 0.85f, 0.7f, 0.56f, 0.48f, 0.35f, 0.28f, 0.05f, 0.0f};
    const float place = std::clamp((*sharp - kFirst) / kNext, 0.0f, float(kSoftness.size()) - 1.001f);
    const auto index = size_t(place);
    return std::lerp(kSoftness[index], kSoftness[index + 1], place - float(index));
}

LostWeights RestoringWeights(float softness) {
    constexpr float kFine = 8.2f;  // twice as soft, the finest waves lack four times as much
    return {softness, kFine * softness * softness};
}

Surroundings::Surroundings(const ByteRows& picture, uint32_t x, uint32_t y, uint32_t count,
                           const LostWeights& weights) {
    constexpr uint32_t kReach = 2;
    struct Column {
        std::array<uint8_t, kMost + 2 * kReach> least, most;
        std::array<uint16_t, kMost + 2 * kReach> near, far;  // sums over three pixels and over five
    };
    count = std::min(count, kMost);
    Column columns;
    std::array<const uint8_t*, 2 * kReach + 1> rows;
    for (uint32_t i = 0; i < rows.size(); ++i) rows[i] = picture[int64_t{y} + i - kReach];
    const auto add = [&](uint32_t i, uint32_t column) {
        const uint8_t above = rows[1][column], own = rows[2][column], below = rows[3][column];
        columns.least[i] = std::min(std::min(above, own), below);
        columns.most[i] = std::max(std::max(above, own), below);
        columns.near[i] = uint16_t(above + 2 * own + below);
        columns.far[i] = uint16_t(rows[0][column] + 4 * (above + below) + 6 * own + rows[4][column]);
    };
    const uint32_t last = picture.Width() - 1;
    for (uint32_t i = 0; i < kReach; ++i) {
        add(i, std::max(x + i, kReach) - kReach);
        add(kReach + count + i, std::min(x + count + i, last));
    }
    for (uint32_t i = 0; i < count; ++i) add(kReach + i, x + i);

    const auto& [nearest, further] = weights;
    const float own = nearest + further, near = -(nearest + 2 * further) / 16, far = further / 256;
    const auto& [lows, highs, nears, fars] = columns;
    for (uint32_t i = 0; i < count; ++i) {
        least[i] = std::min(std::min(lows[i + 1], lows[i + 2]), lows[i + 3]);
        most[i] = std::max(std::max(highs[i + 1], highs[i + 2]), highs[i + 3]);
    }
    for (uint32_t i = 0; i < count; ++i) {
        const auto nearSum = uint16_t(nears[i + 1] + 2 * nears[i + 2] + nears[i + 3]);
        const auto farSum =
            uint16_t(fars[i] + 4 * (fars[i + 1] + fars[i + 3]) + 6 * fars[i + 2] + fars[i + 4]);
        lost[i] = own * float(rows[2][x + i]) + near * float(nearSum) + far * float(farSum);
    }
}

}  // namespace sim
