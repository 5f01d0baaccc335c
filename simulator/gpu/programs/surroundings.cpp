#include "simulator/gpu/programs/surroundings.h"

#include <algorithm>
#include <cmath>

#include "simulator/gpu/shading/dispatch.h"

namespace sim {
namespace {

/// How strong a picture's finest waves are, and those of twice their length: sums of squares.
struct Waves {
    float finest, next;
};
constexpr uint32_t kFurthest = 2;  ///< pixels on both sides that tell

/// Across and down.
Waves FindWaves(const ByteRows& picture, uint32_t first, uint32_t last, int64_t y) {
    const uint8_t* const own = picture[y];
    const std::array<const uint8_t*, kFurthest> above{picture[y - 1], picture[y - 2]},
        below{picture[y + 1], picture[y + 2]};
    int32_t finest = 0, next = 0;
    const auto add = [&](int middle, int near, int far) {
        const int fine = 4 * middle - 3 * near + far, coarse = 2 * middle - far;
        finest += fine * fine;
        next += coarse * coarse;
    };
    for (uint32_t x = first; x < last; ++x) {
        add(own[x], own[x - 1] + own[x + 1], own[x - 2] + own[x + 2]);
        add(own[x], above[0][x] + below[0][x], above[1][x] + below[1][x]);
    }
    return {float(finest), float(next)};
}

}  // namespace

float FindSoftness(const ByteRows& picture) {
    if (picture.Width() <= 2 * kFurthest || picture.Height() <= 2 * kFurthest) return 0;
    constexpr uint32_t kArea = 16;  // pixels each way
    const uint32_t across = (picture.Width() + kArea - 1) / kArea,
                   down = (picture.Height() + kArea - 1) / kArea;
    std::vector<Waves> areas(size_t{across} * down);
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
                const Waves waves = FindWaves(picture, first, last, y);
                Waves& area = areas[size_t{y / kArea} * across + column];
                area.finest += waves.finest;
                area.next += waves.next;
            }
    });

    // Few pixels tell little, and flat places nothing.
    constexpr uint32_t kReach = 2;
    constexpr float kPixels = kArea * kArea / kStep, kLeast = 4 * kPixels;
    constexpr Waves kRounding{6 * kPixels, kPixels};  // whole numbers alone make these
    std::vector<float> found;
    for (uint32_t y = 0; y < down; ++y)
        for (uint32_t x = 0; x < across; ++x) {
            Waves all{};
            float count = 0;
            for (uint32_t row = std::max(y, kReach) - kReach; row <= std::min(y + kReach, down - 1); ++row)
                for (uint32_t column = std::max(x, kReach) - kReach;
                     column <= std::min(x + kReach, across - 1); ++column) {
                    all.finest += areas[size_t{row} * across + column].finest;
                    all.next += areas[size_t{row} * across + column].next;
                    ++count;
                }
            if (all.next > kLeast * count)
                found.push_back((all.finest - kRounding.finest * count) /
                                (all.next - kRounding.next * count));
        }
    const float enough = 16 * float(found.size()) / float(areas.size()) - 1;
    if (enough <= 0) return 0;
    const auto sharp = found.begin() + ptrdiff_t(found.size() * 3 / 4);
    std::ranges::nth_element(found, sharp);

    // Softness takes the finest waves first. Sharp pictures have more than half as much of them.
    constexpr float kSharp = -0.6f, kFade = 0.1f, kSoftest = -3.6f, kPerStep = 0.33f, kLeastSoftness = 0.45f;
    const float fineness = std::log(std::max(*sharp, std::exp(kSoftest)));
    // It fades, as pictures that follow each other are to look alike.
    return std::max(-kPerStep * fineness, kLeastSoftness) *
           std::clamp((kSharp - fineness) / kFade, 0.0f, 1.0f) * std::min(enough, 1.0f);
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
