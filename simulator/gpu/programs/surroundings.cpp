#include "simulator/gpu/programs/surroundings.h"

#include <algorithm>
#include <cstdlib>

namespace sim {
namespace {

constexpr int kArea = 3;           // around a pixel, in which softness is measured
constexpr int kReach = kArea + 2;  // of what is read for that
constexpr int kRows = 2 * kReach + 1;
constexpr uint32_t kColumns = Surroundings::kMost + 2 * kReach;

using Row = std::array<int16_t, kColumns>;

/// How much a place differs from those at this distance on both sides, across and down, added up by column.
void AddBends(const std::array<Row, kRows>& rows, int row, int distance, uint32_t count,
              std::array<int32_t, kColumns>& sums) {
    const auto at = [&](int offset) { return rows[size_t(row + offset)].data(); };
    const int16_t *const own = at(0), *const above = at(-distance), *const below = at(distance);
    for (uint32_t x = 2; x < count - 2; ++x)
        sums[x] += std::abs(2 * own[x] - own[int(x) - distance] - own[int(x) + distance]) +
                   std::abs(2 * own[x] - above[x] - below[x]);
}

}  // namespace

Surroundings::Surroundings(const ByteRows& picture, int64_t x, int64_t y, uint32_t count) {
    count = std::min(count, kMost);
    const uint32_t columns = count + 2 * kReach;
    std::array<Row, kRows> rows;
    for (int row = 0; row < kRows; ++row)
        for (uint32_t column = 0; column < columns; ++column)
            rows[size_t(row)][column] = int16_t(picture.At(x + column - kReach, y + row - kReach));

    // The finest waves fade first: bends between neighbours grow small beside those of a pixel further.
    std::array<int32_t, kColumns> near{}, far{};
    for (int row = kReach - kArea; row <= kReach + kArea; ++row) {
        AddBends(rows, row, 1, columns, near);
        AddBends(rows, row, 2, columns, far);
    }
    const auto &above = rows[kReach - 1], &own = rows[kReach], &below = rows[kReach + 1];
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t column = i + kReach;
        int32_t nearSum = 0, farSum = 0;
        for (uint32_t j = column - kArea; j <= column + kArea; ++j) {
            nearSum += near[j];
            farSum += far[j];
        }
        constexpr float kFine = 0.5f, kSoft = 0.3f;
        const float part = farSum == 0 ? kFine : float(nearSum) / float(farSum);

        Pixel& pixel = pixels_[i];
        const auto [least, most] =
            std::minmax({above[column - 1], above[column], above[column + 1], own[column - 1], own[column],
                         own[column + 1], below[column - 1], below[column], below[column + 1]});
        const int beside = above[column] + own[column - 1] + own[column + 1] + below[column];
        const int corners = above[column - 1] + above[column + 1] + below[column - 1] + below[column + 1];
        pixel = {.least = uint8_t(least),
                 .most = uint8_t(most),
                 .difference = float(3 * beside + corners) / 16 - float(own[column]),
                 .softness = std::clamp((kFine - part) / (kFine - kSoft), 0.0f, 1.0f)};
    }
}

}  // namespace sim
