#include "known_filters.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <numeric>
#include <vector>

#include "scenes.h"

namespace quality {
namespace {

/// Luma with its edges extended. Above and below the picture, the outermost line of the same field repeats.
class Lines {
public:
    explicit Lines(const sim::Frame& frame) : frame_(frame) {}
    int At(int32_t x, int32_t y) const {
        const auto width = static_cast<int32_t>(frame_.width), height = static_cast<int32_t>(frame_.height);
        while (y < 0) y += 2;
        while (y >= height) y -= 2;
        return frame_.planes[0][static_cast<size_t>(y * width + std::clamp(x, 0, width - 1))];
    }

private:
    const sim::Frame& frame_;
};

/// A pixel that the field lacks, with its surroundings in space and time.
struct Missing {
    const Lines present, before, after;  ///< the frames with the previous and the next field
    const Lines past, next;
    int32_t x = 0, y = 0;

    int Around(int32_t line) const { return before.At(x, y + line) + after.At(x, y + line); }
    int Above() const { return present.At(x, y - 1); }
    int Below() const { return present.At(x, y + 1); }
    int Between() const { return Around(0) / 2; }
    int Change() const { return std::abs(before.At(x, y) - after.At(x, y)); }

    /// How far the pixel may deviate from the mean of the neighbouring fields at its place.
    int Room() const {
        const auto change = [&](const Lines& other) {
            return (std::abs(other.At(x, y - 1) - Above()) + std::abs(other.At(x, y + 1) - Below())) / 2;
        };
        const int moved = std::max({Change() / 2, change(past), change(next)});
        const int between = Between(), above = between - Above(), below = between - Below(),
                  farAbove = Around(-2) / 2 - Above(), farBelow = Around(2) / 2 - Below();
        const int most = std::max({below, above, std::min(farAbove, farBelow)}),
                  least = std::min({below, above, std::max(farAbove, farBelow)});
        return std::max({moved, least, -most});
    }
    int Limit(int value) const {
        const int room = Room();
        return std::clamp(std::clamp(value, Between() - room, Between() + room), 0, 255);
    }
};

/// The weights of an ideal low-pass filter that shortens a line from `from` to `to` pixels: a cosine
/// transform that drops the frequencies above the new limit.
std::vector<float> WavesIn(uint32_t from, uint32_t to) {
    const auto sumOf = [to](double angle) {  // of the cosines of all multiples that so few pixels can hold
        return std::abs(std::sin(angle / 2)) < 1e-9 ? 2.0 * to - 1
                                                    : std::sin((to - 0.5) * angle) / std::sin(angle / 2);
    };
    std::vector<float> weights;
    for (uint32_t i = 0; i < to; ++i)
        for (uint32_t j = 0; j < from; ++j) {
            const double there = std::numbers::pi * (i + 0.5) / to,
                         here = std::numbers::pi * (j + 0.5) / from;
            weights.push_back(static_cast<float>((sumOf(there + here) + sumOf(there - here)) / (2.0 * from)));
        }
    return weights;
}

template <typename Find>
sim::Frame FillIn(const Neighbours& pictures, bool isOdd, const Find& find) {
    sim::Frame frame = pictures.present;
    const Lines past(pictures.past), present(pictures.present), next(pictures.next);
    Missing missing{present, isOdd ? present : past, isOdd ? next : present, past, next};
    const auto width = static_cast<int32_t>(frame.width), height = static_cast<int32_t>(frame.height);
    for (missing.y = isOdd ? 0 : 1; missing.y < height; missing.y += 2)
        for (missing.x = 0; missing.x < width; ++missing.x)
            frame.planes[0][static_cast<size_t>(missing.y * width + missing.x)] =
                static_cast<uint16_t>(missing.Limit(find(missing)));
    return frame;
}

}  // namespace

sim::Frame FollowEdges(const Neighbours& pictures, bool isOdd) {
    return FillIn(pictures, isOdd, [](const Missing& m) {
        const auto differ = [&](int slope) {
            int sum = 0;
            for (int i = -1; i <= 1; ++i)
                sum +=
                    std::abs(m.present.At(m.x + i + slope, m.y - 1) - m.present.At(m.x + i - slope, m.y + 1));
            return sum;
        };
        int best = 0, least = differ(0) - 1;
        for (const int side : {-1, 1})
            for (const int slope : {side, 2 * side}) {
                const int difference = differ(slope);
                if (difference >= least) break;  // steeper ones only where this way is right
                least = difference;
                best = slope;
            }
        return (m.present.At(m.x + best, m.y - 1) + m.present.At(m.x - best, m.y + 1)) / 2;
    });
}

sim::Frame SplitWaves(const Neighbours& pictures, bool isOdd) {
    return FillIn(pictures, isOdd, [](const Missing& m) {
        const int near = m.Above() + m.Below(), far = m.present.At(m.x, m.y - 3) + m.present.At(m.x, m.y + 3);
        if (std::abs(m.Above() - m.Below()) <= m.Change()) return (5077 * near - 981 * far) >> 13;
        const int fine =
            5570 * m.Around(0) - 3801 * (m.Around(-2) + m.Around(2)) + 1016 * (m.Around(-4) + m.Around(4));
        return (fine / 4 + 4309 * near - 213 * far) >> 13;
    });
}

sim::Frame MaskUnsharp(sim::Frame frame) {
    const sim::Frame from = frame;
    const Lines lines(from);
    constexpr std::array kBell{1, 4, 6, 4, 1};
    for (int32_t y = 2; y + 2 < static_cast<int32_t>(frame.height); ++y)
        for (int32_t x = 0; x < static_cast<int32_t>(frame.width); ++x) {
            int sum = 0;
            for (int32_t v = 0; v < 5; ++v)
                for (int32_t u = 0; u < 5; ++u)
                    sum += kBell[static_cast<size_t>(u)] * kBell[static_cast<size_t>(v)] *
                           lines.At(x + u - 2, y + v - 2);
            const int now = lines.At(x, y);
            frame.planes[0][static_cast<size_t>(y) * frame.width + static_cast<size_t>(x)] =
                static_cast<uint16_t>(std::clamp(2 * now - (sum + 128) / 256, 0, 255));
        }
    return frame;
}

sim::Frame Resample(const sim::Frame& frame, uint32_t width, uint32_t height) {
    Photograph whole{.width = frame.width, .height = frame.height};
    whole.planes[0].assign(frame.planes[0].begin(), frame.planes[0].end());
    sim::Frame resized{.width = width, .height = height, .planes = {}};
    for (const float value : TakeLuma(whole, width, height))
        resized.planes[0].push_back(static_cast<uint16_t>(std::clamp(std::lround(value), 0L, 255L)));
    return resized;
}

sim::Frame MeanLight(const sim::Frame& frame, uint32_t width, uint32_t height) {
    const uint32_t across = frame.width / width, down = frame.height / height;
    sim::Frame small{.width = width, .height = height, .planes = {}};
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) {
            uint32_t sum = 0;
            for (uint32_t line = y * down; line < (y + 1) * down; ++line)
                for (uint32_t column = x * across; column < (x + 1) * across; ++column)
                    sum += frame.planes[0][size_t{line} * frame.width + column];
            small.planes[0].push_back(static_cast<uint16_t>((sum + across * down / 2) / (across * down)));
        }
    return small;
}

sim::Frame KeepWaves(const sim::Frame& frame, uint32_t width, uint32_t height) {
    const std::vector<float> columns = WavesIn(frame.width, width), rows = WavesIn(frame.height, height);
    std::vector<float> low(size_t{frame.width} * height);
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t from = 0; from < frame.height; ++from)
            for (uint32_t x = 0; x < frame.width; ++x)
                low[size_t{y} * frame.width + x] +=
                    rows[size_t{y} * frame.height + from] * frame.planes[0][size_t{from} * frame.width + x];
    sim::Frame kept{.width = width, .height = height, .planes = {}};
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) {
            const float* const line = &low[size_t{y} * frame.width];
            const float value =
                std::inner_product(line, line + frame.width, &columns[size_t{x} * frame.width], 0.0f);
            kept.planes[0].push_back(static_cast<uint16_t>(std::clamp(std::lround(value), 0L, 255L)));
        }
    return kept;
}

}  // namespace quality
