#include "damage.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <numeric>
#include <random>

namespace quality {
namespace {

uint16_t ToSample(float value) { return static_cast<uint16_t>(std::clamp(std::lround(value), 0L, 255L)); }
uint32_t WidthOf(const sim::Frame& frame, size_t plane) { return plane == 0 ? frame.width : frame.width / 2; }
uint32_t HeightOf(const sim::Frame& frame, size_t plane) {
    return plane == 0 ? frame.height : frame.height / 2;
}

constexpr uint32_t kSide = 8;
using Block = std::array<std::array<float, kSide>, kSide>;

constexpr uint8_t kSteps[kSide][kSide] = {
    {16, 11, 10, 16, 24, 40, 51, 61},     {12, 12, 14, 19, 26, 58, 60, 55},
    {14, 13, 16, 24, 40, 57, 69, 56},     {14, 17, 22, 29, 51, 87, 80, 62},
    {18, 22, 37, 56, 68, 109, 103, 77},   {24, 35, 55, 64, 81, 104, 113, 92},
    {49, 64, 78, 87, 103, 121, 120, 101}, {72, 92, 95, 98, 112, 100, 103, 99}};

/// The discrete cosine transform (DCT) of a block, or its inverse.
Block Transform(const Block& from, bool isBack) {
    static const Block waves = [] {
        Block made{};
        for (uint32_t k = 0; k < kSide; ++k)
            for (uint32_t i = 0; i < kSide; ++i)
                made[k][i] =
                    std::sqrt((k == 0 ? 1.0f : 2.0f) / kSide) *
                    std::cos(std::numbers::pi_v<float> * static_cast<float>((2 * i + 1) * k) / (2 * kSide));
        return made;
    }();
    Block block = from;
    for (int pass = 0; pass < 2; ++pass) {
        Block out{};
        for (uint32_t to = 0; to < kSide; ++to)
            for (uint32_t i = 0; i < kSide; ++i)
                for (uint32_t line = 0; line < kSide; ++line)
                    out[to][line] += (isBack ? waves[i][to] : waves[to][i]) * block[line][i];
        block = out;
    }
    return block;
}

}  // namespace

sim::Frame JoinFields(const sim::Frame& even, const sim::Frame& odd) {
    sim::Frame frame = even;
    for (size_t plane = 0; plane < 3; ++plane) {
        const uint32_t width = WidthOf(frame, plane);
        for (size_t y = 1; y < HeightOf(frame, plane); y += 2)
            std::copy_n(&odd.planes[plane][y * width], width, &frame.planes[plane][y * width]);
    }
    return frame;
}

sim::Frame AddNoise(sim::Frame frame, float sigma, uint32_t seed) {
    std::mt19937 random(seed);
    std::normal_distribution<float> noise(0, sigma);
    for (auto& plane : frame.planes)
        for (uint16_t& value : plane) value = ToSample(static_cast<float>(value) + noise(random));
    return frame;
}

sim::Frame CodeCoarsely(sim::Frame frame, float coarseness) {
    for (size_t plane = 0; plane < 3; ++plane) {
        const uint32_t width = WidthOf(frame, plane), height = HeightOf(frame, plane);
        for (uint32_t top = 0; top < height; top += kSide)
            for (uint32_t left = 0; left < width; left += kSide) {
                // Blocks that reach beyond the picture repeat its last pixels.
                const auto at = [&](uint32_t y, uint32_t x) -> uint16_t& {
                    return frame.planes[plane][size_t{std::min(top + y, height - 1)} * width +
                                               std::min(left + x, width - 1)];
                };
                Block block{};
                for (uint32_t y = 0; y < kSide; ++y)
                    for (uint32_t x = 0; x < kSide; ++x) block[y][x] = static_cast<float>(at(y, x)) - 128;
                block = Transform(block, false);
                for (uint32_t y = 0; y < kSide; ++y)
                    for (uint32_t x = 0; x < kSide; ++x) {
                        const float step = coarseness * kSteps[y][x];
                        block[y][x] = std::round(block[y][x] / step) * step;
                    }
                block = Transform(block, true);
                for (uint32_t y = 0; y < std::min(kSide, height - top); ++y)
                    for (uint32_t x = 0; x < std::min(kSide, width - left); ++x)
                        at(y, x) = ToSample(block[y][x] + 128);
            }
    }
    return frame;
}

sim::Frame CodeFields(sim::Frame frame, float coarseness) {
    // Puts all lines of the first field above those of the second, or back into their places.
    const auto part = [](const sim::Frame& from, bool isBack) {
        sim::Frame to = from;
        for (size_t plane = 0; plane < 3; ++plane) {
            const size_t width = WidthOf(from, plane), height = HeightOf(from, plane);
            for (size_t y = 0; y < height; ++y) {
                const size_t parted = y / 2 + (y % 2 == 0 ? 0 : (height + 1) / 2);
                std::copy_n(&from.planes[plane][(isBack ? parted : y) * width], width,
                            &to.planes[plane][(isBack ? y : parted) * width]);
            }
        }
        return to;
    };
    const sim::Frame apart = part(CodeCoarsely(part(frame, false), coarseness), true),
                     whole = CodeCoarsely(frame, coarseness);
    constexpr uint32_t kPair = 2 * kSide;
    for (size_t plane = 0; plane < 3; ++plane) {
        const uint32_t width = WidthOf(frame, plane), height = HeightOf(frame, plane);
        for (uint32_t top = 0; top < height; top += kPair)
            for (uint32_t left = 0; left < width; left += kPair) {
                const uint32_t right = std::min(left + kPair, width), bottom = std::min(top + kPair, height);
                uint16_t* const pixels = frame.planes[plane].data();
                const auto differences = [&](uint32_t step) {
                    int sum = 0;
                    for (uint32_t y = top; y + 2 < bottom; ++y)
                        for (uint32_t x = left; x < right; ++x)
                            sum += std::abs(pixels[y * width + x] - pixels[(y + step) * width + x]);
                    return sum;
                };
                const sim::Frame& better = differences(2) < differences(1) ? apart : whole;
                for (uint32_t y = top; y < bottom; ++y)
                    std::copy_n(&better.planes[plane][y * width + left], right - left,
                                &pixels[y * width + left]);
            }
    }
    return frame;
}

sim::Frame Soften(sim::Frame frame, float sigma) {
    std::array<float, 5> weights;
    for (size_t i = 0; i < weights.size(); ++i) {
        const float place = (static_cast<float>(i) - 2) / sigma;
        weights[i] = std::exp(-place * place / 2);
    }
    const float all = std::accumulate(weights.begin(), weights.end(), 0.0f);
    for (size_t plane = 0; plane < 3; ++plane) {
        const auto width = static_cast<int32_t>(WidthOf(frame, plane)),
                   height = static_cast<int32_t>(HeightOf(frame, plane));
        std::vector<float> across(frame.planes[plane].size());
        const auto blur = [&](const auto& from, int32_t x, int32_t y, bool isDown) {
            float sum = 0;
            for (int32_t i = -2; i <= 2; ++i) {
                const int32_t u = std::clamp(x + (isDown ? 0 : i), 0, width - 1),
                              v = std::clamp(y + (isDown ? i : 0), 0, height - 1);
                sum += weights[static_cast<size_t>(i + 2)] *
                       static_cast<float>(from[static_cast<size_t>(v * width + u)]);
            }
            return sum / all;
        };
        for (int32_t y = 0; y < height; ++y)
            for (int32_t x = 0; x < width; ++x)
                across[static_cast<size_t>(y * width + x)] = blur(frame.planes[plane], x, y, false);
        for (int32_t y = 0; y < height; ++y)
            for (int32_t x = 0; x < width; ++x)
                frame.planes[plane][static_cast<size_t>(y * width + x)] = ToSample(blur(across, x, y, true));
    }
    return frame;
}

sim::Frame DropLevels(sim::Frame frame, int levels) {
    const float step = 256 / static_cast<float>(levels);
    for (uint16_t& value : frame.planes[0])
        value = ToSample((std::floor(static_cast<float>(value) / step) + 0.5f) * step - 0.5f);
    return frame;
}

}  // namespace quality
