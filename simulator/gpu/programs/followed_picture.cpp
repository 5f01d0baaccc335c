#include "simulator/gpu/programs/followed_picture.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <span>
#include <utility>

#include "simulator/gpu/shading/dispatch.h"

namespace sim {
namespace {

constexpr int kQuarters = 4;

Vector ToWhole(const Vector& way) {
    constexpr int kHalf = kQuarters / 2;
    return {int16_t((way.x + kHalf) >> 2), int16_t((way.y + kHalf) >> 2)};
}

template <size_t kCount>
uint32_t CompareLine(const uint8_t* one, const std::array<uint8_t, kCount>& other) {
    uint32_t sum = 0;
    for (size_t x = 0; x < kCount; ++x) sum += uint32_t(std::abs(one[x] - other[x]));
    return sum;
}

/// What lies between the second and the third value. All is short, so that many fit into a register.
int16_t Between(const std::array<int16_t, 4>& weights, int16_t a, int16_t b, int16_t c, int16_t d) {
    const auto left = int16_t(int16_t(weights[0] * a) + int16_t(weights[1] * b)),
               right = int16_t(int16_t(weights[2] * c) + int16_t(weights[3] * d));
    return int16_t(int16_t(int16_t(left + right) + 32) >> 6);
}

}  // namespace

FollowedPicture::FollowedPicture(const ByteRows& now, const ByteRows& last, uint32_t step, uint32_t first,
                                 std::vector<Vector> hints)
    : now_(now),
      step_(step),
      first_(first),
      width_(int32_t(std::min(now.Width(), last.Width()))),
      height_(int32_t(std::min((now.Height() + step - 1 - std::min(first, step - 1)) / std::max(step, 1u),
                               last.Height()))),
      across_((width_ + kBlock - 1) / kBlock),
      down_((height_ + kBlock - 1) / kBlock),
      hints_(std::move(hints)),
      ways_(size_t(across_) * size_t(down_)) {
    if (ways_.empty()) return;
    Widen(last);
    if (width_ < kBlock || height_ < kBlock) return;
    // One block of four looks around, the others ask those.
    ForEachRow(width_ / 4, [this](int32_t row) {
        for (int32_t column = 0; row % 2 == 0 && column < across_; column += 2)
            WayOf(column, row) = Search({column, row}, column > 0 ? WayOf(column - 2, row) : Vector{});
    });
    if (std::ranges::all_of(ways_, [](const Vector& way) { return way == Vector{}; })) return;
    found_.resize(size_t(width_) * size_t(height_));
    ForEachRow(width_, [this](int32_t row) {
        for (int32_t column = 0; column < across_; ++column) {
            const Place place{column, row};
            if (row % 2 != 0 || column % 2 != 0) WayOf(column, row) = Choose(place);
            Pixels pixels;
            Take(place, WayOf(column, row), pixels);
            Keep(place, pixels);
        }
    });
}

ByteRows FollowedPicture::Rows() {
    const auto width = uint32_t(width_), height = uint32_t(height_);
    if (!found_.empty()) return {Buffer{std::as_writable_bytes(std::span(found_))}, width};
    if (wide_.empty()) return {};
    const std::span inner = std::span(wide_).subspan(size_t(Last(0, 0) - wide_.data()));
    return ByteRows(Buffer{std::as_writable_bytes(inner)}, width + 2 * kMargin).CutTo(width, height);
}

/// `work` is that for a line of pixels.
template <typename Run>
void FollowedPicture::ForEachRow(int32_t work, const Run& run) {
    ForEachBand(uint32_t(down_ * kBlock), uint32_t(work), [&](uint32_t begin, uint32_t end) {
        for (int32_t row = (int32_t(begin) + kBlock - 1) / kBlock; row * kBlock < int32_t(end); ++row)
            run(row);
    });
}

/// Beyond the edges the last pixels, or pairs of chroma, go on.
void FollowedPicture::Widen(const ByteRows& last) {
    const int32_t pitch = width_ + 2 * kMargin;
    wide_.resize(size_t(pitch) * size_t(height_ + 2 * kMargin));
    for (int32_t y = -kMargin; y < height_ + kMargin; ++y) {
        const uint8_t* const from = last[std::min(y, height_ - 1)];
        uint8_t* const to = &wide_[size_t(y + kMargin) * size_t(pitch)];
        std::copy_n(from, width_, to + kMargin);
        for (int32_t i = 0; i < kMargin; ++i) {
            to[i] = from[i & 1];
            to[kMargin + width_ + i] = from[width_ - 2 + (i & 1)];
        }
    }
}

/// Half of the lines are enough, and as many of each field: a picture made of one has less noise in the
/// other.
constexpr int32_t NextLine(int32_t y) { return y % 4 == 0 ? y + 3 : y + 1; }

uint32_t FollowedPicture::Compare(const Place& place, const Vector& way) const {
    uint32_t sum = 0;
    for (int32_t y = 0; y < kBlock; y = NextLine(y)) {
        const uint8_t *const now = Now(place, y), *const last =
                                                      Last(LeftOf(place) + way.x, TopOf(place) + y + way.y);
        for (int32_t x = 0; x < kBlock; ++x) sum += uint32_t(std::abs(now[x] - last[x]));
    }
    return sum;
}

/// Where nothing else is much better, things stand still.
FollowedPicture::Match FollowedPicture::Stay(const Place& place) const {
    return {{}, Compare(place, {}) / 8 * 7};
}

void FollowedPicture::Improve(Match& best, const Place& place, const Vector& way) const {
    if (std::abs(way.x) >= kFar || std::abs(way.y) >= kFar || way == best.way) return;
    const uint32_t difference = Compare(place, way);
    if (difference < best.difference) best = {way, difference};
}

Vector FollowedPicture::Search(const Place& place, const Vector& beside) const {
    constexpr uint32_t kSame = kBlock * kBlock / 4;
    Match best = Stay(place);
    if (best.difference < kSame) return {};
    Improve(best, place, ToWhole(beside));
    if (hints_.size() == ways_.size())
        Improve(best, place, ToWhole(hints_[size_t(place.row * across_ + place.column)]));
    for (int step = 8; step > 0; step /= 2) {
        const Vector from = best.way;
        for (int i = 0; i < 9; ++i)
            Improve(best, place,
                    {int16_t(from.x + (i % 3 - 1) * step), int16_t(from.y + (i / 3 - 1) * step)});
    }
    return Refine(place, best);
}

/// The best of the ways that the blocks around have found.
Vector FollowedPicture::Choose(const Place& place) {
    const int32_t left = place.column & ~1, top = place.row & ~1,
                  right = std::min(place.column + place.column % 2, (across_ - 1) & ~1),
                  bottom = std::min(place.row + place.row % 2, (down_ - 1) & ~1);
    const std::array ways{WayOf(left, top), WayOf(right, top), WayOf(left, bottom), WayOf(right, bottom)};
    if (std::ranges::all_of(ways, [&](const Vector& way) { return way == ways[0]; })) return ways[0];
    Match best = Stay(place);
    for (const Vector& way : ways) Improve(best, place, ToWhole(way));
    return Refine(place, best);
}

/// To parts of a pixel, by how the differences grow on both sides.
Vector FollowedPicture::Refine(const Place& place, const Match& best) const {
    const auto part = [&](int16_t right, int16_t below) {
        const auto at = [&](int side) {
            return float(
                Compare(place, {int16_t(best.way.x + side * right), int16_t(best.way.y + side * below)}));
        };
        const float before = at(-1), after = at(1), growth = std::max(before, after) - float(best.difference);
        if (growth <= 0) return 0;
        return int(std::lround(kQuarters / 2 * std::clamp((before - after) / growth, -1.0f, 1.0f)));
    };
    const Vector whole = best.way * kQuarters,
                 way{int16_t(whole.x + part(1, 0)), int16_t(whole.y + part(0, 1))};
    Pixels pixels;
    Take(place, way, pixels);
    uint32_t difference = 0;
    for (int32_t y = 0; y < kBlock; y = NextLine(y))
        difference += CompareLine(Now(place, y), pixels[size_t(y)]);
    return difference < best.difference ? way : whole;
}

/// Copies the block from where it was.
void FollowedPicture::Take(const Place& place, const Vector& way, Pixels& to) const {
    static constexpr std::array<std::array<int16_t, 4>, kQuarters> kWeights{
        {{0, 64, 0, 0}, {-5, 56, 15, -2}, {-4, 36, 36, -4}, {-2, 15, 56, -5}}};
    const int32_t left = LeftOf(place) + (way.x >> 2), top = TopOf(place) + (way.y >> 2);
    const auto &across = kWeights[size_t(way.x & 3)], &down = kWeights[size_t(way.y & 3)];
    if ((way.x & 3) == 0 && (way.y & 3) == 0) {
        for (int32_t y = 0; y < kBlock; ++y) std::copy_n(Last(left, top + y), kBlock, to[size_t(y)].data());
        return;
    }
    std::array<std::array<int16_t, kBlock>, kBlock + 3> lines;
    for (int32_t y = 0; y < kBlock + 3; ++y) {
        const uint8_t* const row = Last(left - 1, top + y - 1);
        for (size_t x = 0; x < kBlock; ++x)
            lines[size_t(y)][x] = Between(across, row[x], row[x + 1], row[x + 2], row[x + 3]);
    }
    for (size_t y = 0; y < kBlock; ++y)
        for (size_t x = 0; x < kBlock; ++x)
            to[y][x] = uint8_t(std::clamp<int16_t>(
                Between(down, lines[y][x], lines[y + 1][x], lines[y + 2][x], lines[y + 3][x]), 0, 255));
}

/// Without what belongs to the blocks before.
void FollowedPicture::Keep(const Place& place, const Pixels& pixels) {
    const int32_t left = place.column * kBlock, top = place.row * kBlock;
    for (int32_t y = top; y < std::min(top + kBlock, height_); ++y) {
        const auto& line = pixels[size_t(y - TopOf(place))];
        std::copy(line.begin() + (left - LeftOf(place)), line.end(), &found_[size_t(y * width_ + left)]);
    }
}

}  // namespace sim
