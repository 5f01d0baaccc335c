/*
 * Computes the pictures of a test film from photographs, for any size and also for times between
 * pictures. `Scene::At` first finds the rectangle of the photograph that the camera sees at that
 * time, then resamples it for each plane with `Take` or `TakeBent`, lays rain, snow, a disc or
 * text over it and rounds the result. Positions follow from `time` alone and no picture builds on
 * an earlier one, so they can be drawn in any order. Chroma is made by asking for half the size,
 * as the photographs have full planes.
 */
#include "scenes.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

#include "demo/words.h"

namespace quality {
namespace {

/// The rectangle of a photograph that the film's picture shows, in pixels of the photograph.
struct Part {
    double left, top, width, height;
};

/// Resampling weights: the pixels of the photograph that contribute to one pixel of the film.
struct Taps {
    // This may be negative, and the weights may reach past the far border; users clamp the index,
    // which repeats the outermost pixels.
    int32_t first = 0;
    std::vector<float> weights{};
};

std::vector<Taps> FindTaps(double begin, double size, uint32_t count) {
    constexpr double kLobes = 3;
    // `step` is the number of photograph pixels per film pixel. When shrinking, the filter widens
    // with it, so that fine detail is averaged rather than aliased; when enlarging, it keeps its
    // natural width.
    const double step = size / count, stretch = std::max(step, 1.0);
    std::vector<Taps> all(count);
    for (uint32_t i = 0; i < count; ++i) {
        // The last 0.5 turns a distance from the border into an index of pixel centres. With
        // `begin` 0 and `step` 2, the first middle is 0.5, and the weights cover places -5 to 6.
        const double middle = begin + (i + 0.5) * step - 0.5;
        Taps& taps = all[i];
        taps.first = static_cast<int32_t>(std::ceil(middle - kLobes * stretch));
        double sum = 0;
        std::vector<double> weights;
        for (int32_t place = taps.first; place <= middle + kLobes * stretch; ++place) {
            const double t = std::numbers::pi * (place - middle) / stretch;
            // A windowed sinc (Lanczos) with three lobes; its middle would be 0 / 0.
            weights.push_back(std::abs(t) < 1e-9 ? 1 : std::sin(t) / t * std::sin(t / kLobes) / (t / kLobes));
            sum += weights.back();
        }
        // Weights that add up to 1 keep flat areas at their exact brightness.
        for (const double weight : weights) taps.weights.push_back(static_cast<float>(weight / sum));
    }
    return all;
}

std::vector<float> Take(const Photograph& from, size_t plane, const Part& part, uint32_t width,
                        uint32_t height) {
    const auto last = [](uint32_t size) { return static_cast<int32_t>(size) - 1; };
    const std::vector<Taps> columns = FindTaps(part.left, part.width, width),
                            rows = FindTaps(part.top, part.height, height);
    // The first pass narrows just the rows that the second one needs. Places grow with the index,
    // so the first and last entries bound them; `height` must therefore not be 0. `top` can be
    // negative, which is why it is subtracted from the row numbers below.
    const int32_t top = rows.front().first,
                  bottom = rows.back().first + static_cast<int32_t>(rows.back().weights.size());
    std::vector<float> narrow(size_t{width} * static_cast<size_t>(bottom - top)), out(size_t{width} * height);
    for (int32_t y = top; y < bottom; ++y) {
        const float* const row =
            &from.planes[plane]
                        [size_t{from.width} * static_cast<size_t>(std::clamp(y, 0, last(from.height)))];
        for (uint32_t x = 0; x < width; ++x) {
            float sum = 0;
            int32_t place = columns[x].first;
            for (const float weight : columns[x].weights)
                sum += weight * row[std::clamp(place++, 0, last(from.width))];
            narrow[size_t{width} * static_cast<size_t>(y - top) + x] = sum;
        }
    }
    for (uint32_t y = 0; y < height; ++y) {
        const float* row = &narrow[size_t{width} * static_cast<size_t>(rows[y].first - top)];
        for (const float weight : rows[y].weights) {
            for (uint32_t x = 0; x < width; ++x) out[size_t{width} * y + x] += weight * row[x];
            row += width;
        }
    }
    return out;
}

struct Place {
    double x = 0, y = 0;
};

/// The displacement of a point in scenes with waves or wind, in pixels of the film.
Place Bend(Motion motion, double x, double y, double time) {
    // At most 3.2 pixels across and 1.8 down.
    if (motion == Motion::Waves)
        return {2.2 * std::sin(0.21 * x + 0.13 * y + 1.1 * time) + std::sin(0.37 * y - 0.09 * x - 1.7 * time),
                1.8 * std::sin(0.17 * y - 0.11 * x + 1.4 * time)};
    // The long wave moves broad areas together, by up to 3 pixels, while the short one makes
    // neighbours differ.
    return {3 * std::sin(0.02 * x + 0.9 * time) + 1.2 * std::sin(0.15 * x + 0.11 * y + 2.1 * time),
            0.6 * std::sin(0.09 * x + 1.3 * time)};
}

/// Like `Take`, but each pixel is displaced by `Bend`.
std::vector<float> TakeBent(const Photograph& from, size_t plane, const Part& part, uint32_t width,
                            uint32_t height, Motion motion, double time) {
    // Each pixel has its own position, so the picture can't be filtered in two passes as in
    // `Take`. To avoid computing weights for each pixel, they are tabulated for 16 positions
    // within a photograph pixel.
    constexpr int32_t kFiner = 16, kLobes = 3;
    // This step also serves vertically, so `part` needs the same proportions as the output.
    const double step = part.width / width;
    const auto reach = static_cast<int32_t>(std::ceil(kLobes * std::max(step, 1.0)));
    std::vector<Taps> taps;  // for each part of a pixel
    // Adding `reach` keeps the places from going below 0, and `firstOf` takes it off again. With a
    // step of 2 it is 6: position 10.3 uses entry 4, whose first place is 0, so reading starts at
    // pixel 10 - 6 + 0 = 4.
    for (int32_t i = 0; i < kFiner; ++i)
        taps.push_back(FindTaps(reach + (i + 0.5) / kFiner - step / 2, step, 1).front());
    std::vector<float> out;
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) {
            // `Bend` works in film pixels. For chroma at half the width `scale` is 2, so that all
            // planes are displaced alike.
            const double scale = 1.0 * Scene::kWidth / width;
            const Place bent = Bend(motion, scale * x, scale * y, time);
            const double left = part.left + (x + 0.5) * step + bent.x * step / scale,
                         top = part.top + (y + 0.5) * step + bent.y * step / scale;
            const auto tapsAt = [&](double place) -> const Taps& {
                return taps[static_cast<size_t>((place - std::floor(place)) * kFiner)];
            };
            const Taps &across = tapsAt(left), &down = tapsAt(top);
            const auto firstOf = [&](double place, const Taps& used) {
                return static_cast<int32_t>(std::floor(place)) - reach + used.first;
            };
            float sum = 0;
            int32_t row = firstOf(top, down);
            for (const float weight : down.weights) {
                const float* const pixels =
                    &from.planes[plane]
                                [size_t{from.width} * static_cast<size_t>(std::clamp(
                                                          row++, 0, static_cast<int32_t>(from.height) - 1))];
                int32_t column = firstOf(left, across);
                for (const float share : across.weights)
                    sum += weight * share *
                           pixels[std::clamp(column++, 0, static_cast<int32_t>(from.width) - 1)];
            }
            out.push_back(sum);
        }
    return out;
}

/// How much of each pixel is covered by raindrops or snowflakes.
std::vector<float> DrawFalling(Motion motion, double time, uint32_t width, uint32_t height) {
    const bool isRain = motion == Motion::Rain;
    const double scale = 1.0 * width / Scene::kWidth;
    std::vector<float> cover(size_t{width} * height);
    for (uint32_t i = 0; i < 400; ++i) {
        // A drop's properties depend on its number alone, so it keeps them from picture to
        // picture.
        const auto chance = [i](uint32_t kind) { return double{Noise(static_cast<float>(i), 0, kind)}; };
        constexpr double kAbove = 30;  // where they begin
        const double speed = isRain ? 26 + 10 * chance(1) : 2.5 + 4 * chance(1),
                     length = isRain ? speed / 2 : 0, thickness = isRain ? 0.6 : 0.8 + 1.6 * chance(2),
                     wind = isRain ? 0.12 * length : 0, sway = isRain ? 0 : 3 * std::sin(0.3 * time + i);
        // Drops repeat after 360 + 30 rows and start above the picture. Streaks are at most 18
        // long, so they come into view gradually. For example, 500 + 30 * 10 = 800 leaves 20 after
        // the wrap, which puts the top at -10.
        const double top = std::fmod(chance(3) * 1000 + speed * time, Scene::kHeight + kAbove) - kAbove,
                     left = chance(4) * Scene::kWidth + sway;
        const auto rangeOf = [scale](double from, double to, uint32_t end) {
            const auto cut = [=](double place) {
                // Clamping comes before the conversion, since a negative number can't be converted
                // to an unsigned one. Drops outside the picture get an empty range.
                return static_cast<uint32_t>(std::clamp(place * scale, 0.0, 1.0 * end));
            };
            return std::pair{cut(from - 3), cut(to + 4)};
        };
        const auto [firstY, endY] = rangeOf(top, top + length, height);
        const auto [firstX, endX] = rangeOf(left, left + wind, width);
        for (uint32_t y = firstY; y < endY; ++y)
            for (uint32_t x = firstX; x < endX; ++x) {
                const double u = (x + 0.5) / scale - left, v = (y + 0.5) / scale - top,
                             along = std::clamp(v, 0.0, length),
                             away = std::hypot(u - (isRain ? 0.12 * along : 0), v - along);
                float& value = cover[size_t{width} * y + x];
                // Cover falls from full to none over about one output pixel at the outline, which
                // smooths the edge. The maximum is taken so that overlapping drops don't add up,
                // and the limit lets the picture shine through.
                value = std::max(value, static_cast<float>(std::clamp((thickness - away) * scale + 0.5, 0.0,
                                                                      isRain ? 0.5 : 0.9)));
            }
    }
    return cover;
}

/// A mask of a text that is laid over the film.
Photograph DrawText() {
    // Just the first plane is filled, with cover from 0 to 1 instead of luma.
    Photograph text{.width = Scene::kWidth, .height = Scene::kHeight};
    for (int32_t y = 0; y < static_cast<int32_t>(text.height); ++y)
        for (int32_t x = 0; x < static_cast<int32_t>(text.width); ++x)
            text.planes[0].push_back(IsInk("ALL OF THIS MOVES, BUT NOT ME", 3, x - 60, y - 310) ? 1.0f : 0);
    return text;
}

/// A position that moves to and fro between 0 and `range`.
double Swing(double way, double range) {
    // With a range of 100, a way of 130 gives 200 - 130 = 70. `range` must be above 0.
    const double place = std::fmod(std::abs(way), 2 * range);
    return place < range ? place : 2 * range - place;
}

/// The rectangle that a moving camera shows. The photograph has twice the film's resolution; speeds are in
/// pixels of the film.
Part See(const Photograph& photograph, double time, double speedX, double speedY, double zoom = 0) {
    constexpr double kFiner = 2;
    // Zooming takes the size from 2 down to 1.2 and back. At 0.006 per picture, time 50 gives 2 *
    // (1 - 0.3) = 1.4, a part of 896 x 504.
    const double size = kFiner * (1 - Swing(time * zoom, 0.4));
    const Part seen{0, 0, Scene::kWidth * size, Scene::kHeight * size};
    // Wide photographs may be less than 720 high; the minimum of 1 keeps `Swing` from dividing by
    // 0.
    const double roomX = photograph.width - Scene::kWidth * kFiner,
                 roomY = std::max(photograph.height - Scene::kHeight * kFiner, 1.0);
    // A zoom stays centred and ignores the speeds. With neither speed nor zoom the part lies in
    // the upper left corner, to which `At` adds the offsets of hand-held and similar motion.
    const bool isZoom = zoom != 0;
    return {isZoom ? (photograph.width - seen.width) / 2 : Swing(kFiner * speedX * time, roomX),
            isZoom ? (photograph.height - seen.height) / 2 : Swing(kFiner * speedY * time, roomY), seen.width,
            seen.height};
}

/// The position of a hand-held camera, in pixels of the photograph.
Place HoldByHand(double time) {
    return {40 + 6 * std::sin(time * 0.31) + 2.4 * std::sin(time * 1.13) + std::sin(time * 2.3),
            20 + 4 * std::cos(time * 0.27) + 1.8 * std::sin(time * 0.91) + 0.8 * std::cos(time * 1.9)};
}
/// Its position after ideal stabilisation: a weighted mean over time, in which the nearest pictures count
/// most. Only two later pictures are included, as a filter can't delay a film for long.
Place HoldSteadily(double time) {
    constexpr int kLater = 2, kEarlier = 48;
    constexpr double kWidth = 16;
    Place sum;
    double weights = 0;
    for (int i = -kLater; i <= kEarlier; ++i) {
        // The weight is 0.37 at 16 pictures' distance and about 0.0001 at 48, so ending there
        // makes no visible difference. Negative `i` are later pictures. Near the start of a film
        // this asks for times before 0, which the formula allows.
        const double weight = std::exp(-i * i / (kWidth * kWidth));
        const Place place = HoldByHand(time - i);
        sum.x += weight * place.x;
        sum.y += weight * place.y;
        weights += weight;
    }
    return {sum.x / weights, sum.y / weights};
}

}  // namespace

std::vector<float> TakeLuma(const Photograph& from, uint32_t width, uint32_t height) {
    return Take(from, 0, {0, 0, double{1} * from.width, double{1} * from.height}, width, height);
}

// Fields 0 to 4 give 0, 0, 0, 1, 1, and fields 5 to 9 give 2, 2, 2, 3, 3.
double AsCinemaFilm(int field) { return field / 5 * 2 + (field % 5 >= 3 ? 1 : 0); }

sim::Frame Scene::At(double time, uint32_t width, uint32_t height) const {
    constexpr int kScene = 6;  // pictures between two cuts
    const auto photograph = [&](size_t i) -> const Photograph& {
        return photographs_[(first_ + i) % photographs_.size()];
    };
    // Time 13.5 is in the third shot, as 13 / 6 = 2. The index wraps around, so a few photographs
    // are enough, but there must be at least one.
    const Photograph& main = photograph(motion_ == Motion::Cuts ? static_cast<size_t>(time) / kScene : 0);
    Part part{};
    switch (motion_) {
        case Motion::Still:
        case Motion::Waves:
        case Motion::Wind:
        case Motion::Rain:
        case Motion::Snow: part = See(main, 0, 0, 0); break;
        case Motion::SlowPan:
        case Motion::Cuts: part = See(main, time, 1.35, 0.4); break;
        case Motion::FastPan: part = See(main, time, 9.3, 2.2); break;
        case Motion::Zoom: part = See(main, time, 0, 0, 0.006); break;
        case Motion::Layers: part = See(main, time, 3.2, 0.7); break;
        case Motion::Shaking:
            part = See(main, 0, 0, 0);
            part.left += 30 + 14 * std::sin(time * 2.4) + 8 * std::sin(time * 1.1);
            part.top += 20 + 12 * std::cos(time * 1.9) + 6 * std::sin(time * 2.9);
            break;
        case Motion::HandHeld:
        case Motion::Steadied: {
            part = See(main, 0, 0, 0);
            const Place place = motion_ == Motion::HandHeld ? HoldByHand(time) : HoldSteadily(time);
            part.left += place.x;
            part.top += place.y;
            break;
        }
        case Motion::Sway:
            part = See(main, 0, 0, 0);
            part.left += 40 + 8 * std::sin(time * 0.09);
            part.top += 20 + 3 * std::cos(time * 0.07);
            break;
        case Motion::Pauses: {
            constexpr double kPause = 12;  // pictures
            const double since = std::fmod(time, 2 * kPause);
            // The camera moves for 12 pictures and rests for 12. Time 30 gives 12 + 6 = 18, time
            // 40 gives 12 + 12 = 24, and 24 still holds at time 48, so it moves on without a jump.
            part = See(main, (time - since) / 2 + std::min(since, kPause), 1.5, 0);
            break;
        }
    }
    sim::Frame frame{.width = width, .height = height, .planes = {}};
    for (size_t plane = 0; plane < 3; ++plane) {
        const uint32_t columns = plane == 0 ? width : width / 2, rows = plane == 0 ? height : height / 2;
        std::vector<float> values = motion_ == Motion::Waves || motion_ == Motion::Wind
                                        ? TakeBent(main, plane, part, columns, rows, motion_, time)
                                        : Take(main, plane, part, columns, rows);
        if (motion_ == Motion::Rain || motion_ == Motion::Snow) {
            const std::vector<float> cover = DrawFalling(motion_, time, columns, rows);
            for (size_t i = 0; i < values.size(); ++i)
                values[i] = std::lerp(values[i], plane == 0 ? 210.0f : 128.0f, cover[i]);
        }
        if (motion_ == Motion::Layers) {
            // Another photograph in a disc moves the opposite way, and a text stands still.
            const double scale = double{kWidth} / columns, discX = 120 + Swing(4.6 * time, 400), discY = 150;
            // This ties the other photograph to the disc: the film's column `discX` shows its
            // column 300 wherever the disc is. `left` can be negative, but the disc, with its
            // radius of 95, shows columns 110 to 490.
            const Part there{300 - 2 * discX, 100, 2.0 * kWidth, 2.0 * kHeight};
            const std::vector<float> other = Take(photograph(1), plane, there, columns, rows);
            // The mask is the same for all scenes, so it is drawn once and resampled for each
            // plane.
            static const Photograph text = DrawText();
            const std::vector<float> ink = Take(text, 0, {0, 0, kWidth, kHeight}, columns, rows);
            for (uint32_t y = 0; y < rows; ++y)
                for (uint32_t x = 0; x < columns; ++x) {
                    const double u = (x + 0.5) * scale, v = (y + 0.5) * scale;
                    float& value = values[size_t{columns} * y + x];
                    const double inside = 95 - std::hypot(u - discX, v - discY);
                    const auto share = static_cast<float>(std::clamp(inside / scale + 0.5, 0.0, 1.0));
                    value = std::lerp(value, other[size_t{columns} * y + x], share);
                    value = std::lerp(value, plane == 0 ? 225.0f : 128.0f, ink[size_t{columns} * y + x]);
                }
        }
        // The filter's negative lobes can overshoot at sharp edges, so values are limited before
        // they are narrowed.
        for (const float value : values)
            frame.planes[plane].push_back(static_cast<uint16_t>(std::clamp(std::lround(value), 0L, 255L)));
    }
    return frame;
}

}  // namespace quality
