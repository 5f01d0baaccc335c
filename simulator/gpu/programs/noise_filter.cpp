/*
 * Moves the bytes of a picture towards those of the previous one, by a weight that depends on how
 * much the surroundings of each byte differ. The noise is measured once, during construction, and
 * then scales two limits in `Run`: the mean difference that counts as none and the largest change
 * of a byte. `Run` handles part of one line and alters no member. `Follow` may exchange the
 * previous picture after construction, and the measured noise stays in use.
 */
#include "simulator/gpu/programs/noise_filter.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <span>
#include <vector>

#include "simulator/gpu/shading/span.h"

namespace sim {
namespace {

// As multiples of the noise: the largest difference of a pixel, and the mean difference of both pictures
// wherever they are compared.
constexpr float kMost = 3, kEverywhere = 0.6f;

}  // namespace

// `FindNoise` reads the pictures, the field and the common size from the members, so `noise_` has
// to stay declared after them.
NoiseFilter::NoiseFilter(const ByteRows& now, const ByteRows& last, const std::array<float, 3>& line,
                         uint32_t step, uint32_t first)
    : now_(now),
      last_(last),
      line_(line),
      step_(step),
      first_(first),
      width_(std::min(now.Width(), last.Width())),
      height_(std::min(now.Height() / step, last.Height())),
      noise_(FindNoise()) {}

const uint8_t* NoiseFilter::NowAt(int64_t y) const {
    return now_[std::clamp<int64_t>(y, 0, int64_t{height_} - 1) * step_ + first_];
}

float NoiseFilter::FindNoise() const {
    constexpr uint32_t kAcross = 48, kDown = 28, kWidth = 16, kLines = 4;
    if (width_ < kWidth + 2 || height_ < kLines + 2) return 0;
    struct Changes {
        float finest = 0, wider = 0;  // sums of squared differences
    };
    std::vector<Changes> places;
    for (uint32_t i = 0; i < kAcross * kDown; ++i) {
        // Spreads the areas evenly from edge to edge. At a width of 1920 the last one starts at
        // 1902 and reads up to 1919, as 16 pixels have a neighbour on either side.
        const uint32_t left = (width_ - kWidth - 2) * (i % kAcross) / (kAcross - 1),
                       top = (height_ - kLines - 2) * (i / kAcross) / (kDown - 1);
        std::array<std::array<int, kWidth + 2>, kLines + 2> changes;
        int least = 255, most = 0;
        for (uint32_t y = 0; y < changes.size(); ++y) {
            const uint8_t *const now = NowAt(top + y) + left, *const last = last_[top + y] + left;
            for (uint32_t x = 0; x < kWidth + 2; ++x) {
                changes[y][x] = now[x] - last[x];
                least = std::min<int>(least, now[x]);
                most = std::max<int>(most, now[x]);
            }
        }
        constexpr int kBlack = 20, kGrey = 128;
        if (most <= kBlack || (least == kGrey && most == kGrey))
            continue;  // black bars and missing chroma have no noise
        Changes& place = places.emplace_back();
        for (uint32_t y = 1; y <= kLines; ++y)
            for (uint32_t x = 1; x <= kWidth; ++x) {
                const auto bend = [&](uint32_t row) {
                    return changes[row][x - 1] - 2 * changes[row][x] + changes[row][x + 1];
                };
                const int finest = bend(y - 1) - 2 * bend(y) + bend(y + 1),
                          across = changes[y][x + 1] - changes[y][x - 1],
                          down = changes[y + 1][x] - changes[y - 1][x];
                // The squared factors of the double bend add up to 36 and those of the two
                // differences to 4, so independent noise gives both sums the same expected size.
                place.finest += float(finest * finest) / 36;
                place.wider += float(across * across + down * down) / 4;
            }
    }
    // Fewer than eight usable areas make this 0; the noise is then 0 too, and `Run` just copies.
    const size_t quiet = places.size() / 8;
    std::ranges::nth_element(places, places.begin() + ptrdiff_t(quiet), {}, &Changes::finest);
    float finest = 0, wider = 0;
    for (const Changes& place : std::span(places).first(quiet)) {
        finest += place.finest;
        wider += place.wider;
    }
    constexpr float kOfThings = 0.36f, kOfNoise = 0.65f;  // ratio of fine to wide differences
    constexpr float kUnseen = 1;                          // difference that rounding may cause
    // Takes the wide sum as noise plus things, and the fine sum as 0.65 of the former plus 0.36 of
    // the latter. With 5 fine and 10 wide per pixel, the noise is (5 - 3.6) / 0.29 = 4.83; less 1
    // for rounding, its root is 1.96.
    const float noise = (finest - kOfThings * wider) / (kOfNoise - kOfThings);
    return quiet == 0 ? 0 : std::sqrt(std::max(noise / float(quiet * kWidth * kLines) - kUnseen, 0.0f));
}

void NoiseFilter::Run(uint32_t y, uint32_t begin, uint32_t end, uint8_t* out) const {
    constexpr uint32_t kReach = 2, kLines = 2 * kReach + 1, kBytes = 4 * kSpan;
    const auto [slope, start, least] = line_;
    const float most = kMost * noise_;
    const uint8_t *const now = NowAt(y), *const last = last_[y];
    end = std::min(end, width_);
    if (noise_ == 0 || least >= 1) {
        std::copy(now + begin, now + end, out + begin);
        return;
    }
    for (; begin < end; begin += kBytes) {
        const uint32_t count = std::min(end - begin, kBytes);
        // Each entry sums a column of five lines, at most 5 * 255. Index 0 stands for `begin -
        // kReach`; columns beyond the picture's sides stay 0, while the divisor remains 25.
        std::array<uint16_t, kBytes + 2 * kReach> differences{};
        const uint32_t left = begin - std::min(begin, kReach),
                       right = std::min(begin + count + kReach, width_);
        for (uint32_t i = 0; i < kLines; ++i) {
            const int64_t row = int64_t{y} + i - kReach;
            const uint8_t *const one = NowAt(row), *const other = last_[std::min<int64_t>(row, height_ - 1)];
            for (uint32_t x = left; x < right; ++x)
                differences[x + kReach - begin] += uint16_t(std::abs(one[x] - other[x]));
        }
        for (uint32_t x = 0; x < count; ++x) {
            const int sum = differences[x] + differences[x + 1] + differences[x + 2] + differences[x + 3] +
                            differences[x + 4];
            const float difference =
                std::max(float(sum) / (kLines * kLines) - kEverywhere * noise_, 0.0f) / 255;
            const float weight = std::clamp(slope * difference + start, least, 1.0f);
            const int own = now[begin + x];
            const float change = (1 - weight) * float(last[begin + x] - own);
            // With a noise of 2, an own value of 100, a last one of 120 and a weight of 0.25, the
            // change of 15 is limited to 6, which gives 106. The result lies between both values,
            // so it fits a byte.
            out[begin + x] = uint8_t(own + int(std::clamp(change, -most, most)));
        }
    }
}

}  // namespace sim
