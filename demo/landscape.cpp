/*
 * Computes a village scene from formulas, point by point, and stores it as planes of luma and two
 * colour differences. For each position, the painters are asked from front to back, and the first
 * that covers it decides the colour. Painters of objects return nothing outside their shape, which
 * lets the next one try; the sky takes what is left. Positions are in pixels of the film, 900 by
 * 400, and the photograph samples them at half steps.
 */
#include "landscape.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "words.h"

namespace {

using quality::Noise;

struct Color {
    float red = 0, green = 0, blue = 0;
};
// Nothing is limited here: a light above 1 can push a component past 1.
Color operator*(const Color& color, float light) {
    return {color.red * light, color.green * light, color.blue * light};
}
// A share of 0 gives `a`, and 1 gives `b`. Shares outside of that range would extrapolate, so
// callers clamp where it can happen.
Color Mix(const Color& a, const Color& b, float share) {
    return {std::lerp(a.red, b.red, share), std::lerp(a.green, b.green, share),
            std::lerp(a.blue, b.blue, share)};
}

/// Texture: a factor around 1, which varies by `strength`, finer than a pixel of the film in some places and
/// coarser in others. `kind` selects the pattern.
float Grain(float x, float y, uint32_t kind, float strength) {
    // Uses the patterns `kind` and `kind + 1`. The 1 taken off centres their sum if each averages
    // one half, so the mean brightness stays.
    return 1 + strength * (Noise(x / 1.3f, y / 1.3f, kind) + Noise(x / 3, y / 3, kind + 1) - 1);
}
bool IsIn(float x, float y, float left, float top, float width, float height) {
    return x >= left && x < left + width && y >= top && y < top + height;
}
// Below 1 inside an ellipse around the origin, with `width` and `height` as its half axes.
float Distance(float x, float y, float width, float height) { return std::hypot(x / width, y / height); }

Color PaintSky(float x, float y) {
    // Three layers of noise, each finer and weaker than the last. All are stretched horizontally,
    // so clouds lie flat.
    const float cloud = Noise(x / 90, y / 30, 1) + Noise(x / 40, y / 16, 2) / 2 + Noise(x / 15, y / 8, 3) / 4;
    const Color blue = Mix({0.24f, 0.47f, 0.80f}, {0.72f, 0.84f, 0.94f}, std::min(y / 190, 1.0f));
    // Clouds begin where `cloud` exceeds 2.1 / 2.2, about 0.95, and reach their full share of 0.9
    // at about 1.36.
    return Mix(blue, {0.96f, 0.96f, 0.97f}, std::clamp(2.2f * cloud - 2.1f, 0.0f, 0.9f));
}

Color PaintGrass(float x, float y) {
    // Fine noise places the flowers, and much coarser noise picks their colour, so neighbours tend
    // to match.
    const float flower = Noise(x / 2.5f, y / 2.5f, 7);
    if (y > 290 && flower > 0.93f) {
        const float kind = Noise(x / 40, y / 40, 8);
        return kind < 0.45f  ? Color{0.85f, 0.10f, 0.12f}
               : kind < 0.6f ? Color{0.95f, 0.80f, 0.10f}
                             : Color{0.55f, 0.25f, 0.70f};
    }
    const Color color = Mix({0.36f, 0.52f, 0.20f}, {0.22f, 0.40f, 0.12f}, Noise(x / 60, y / 25, 9));
    return color * Grain(x * 1.4f, y * 0.8f, 10, 0.75f);
}

/// A wall with windows below a roof; empty outside of both. `x` and `y` count from the left end and the top
/// of the wall.
std::optional<Color> PaintHouse(float x, float y, float width, float height, bool isBrick) {
    // The height of the roof's edge at `x`, negative above the wall. With a width of 160, the
    // ridge is at -57.6, and the slopes reach the wall's top 76.8 from the middle.
    const float roof = std::abs(x - width / 2) * 0.75f - width * 0.36f;
    if (x >= -8 && x < width + 8 && y < 0 && y > roof) {
        // Rows are 5 high and shift by half a tile of 8. `fmod` keeps the sign of its argument,
        // and `y` is negative here, so 900 is added to stay positive.
        const float tile = std::fmod(x + std::floor(y / 5) * 4 + 900, 8.0f);
        const float light = (std::fmod(y + 900, 5.0f) < 1 || tile < 1 ? 0.7f : 1.0f) * Grain(x, y, 20, 0.4f);
        return Color{0.62f, 0.24f, 0.15f} * light;
    }
    if (!IsIn(x, y, 0, 0, width, height)) return {};
    // Windows repeat every 38 by 48 pixels. Left of 10 or above 18 the remainders are no positions
    // in a cell, hence the tests below.
    const float column = std::fmod(x - 10, 38.0f), row = std::fmod(y - 18, 48.0f);
    // `y - row` is the top of the cell, so this leaves out a row of windows that the wall's bottom
    // would cut. At a height of 172, the fourth would end at 192.
    if (x > 10 && y > 18 && y - row + 30 < height && IsIn(column, row, 4, 0, 22, 30)) {
        const bool isFrame = column < 6 || column > 24 || row < 2 || row > 28 || std::abs(column - 15) < 1 ||
                             std::abs(row - 12) < 1;
        return isFrame ? Color{0.93f, 0.93f, 0.90f}
                       : Mix({0.16f, 0.22f, 0.30f}, {0.45f, 0.55f, 0.65f}, row / 40);
    }
    if (!isBrick) return Color{0.87f, 0.77f, 0.56f} * Grain(x, y, 22, 0.22f);
    // Bricks are 10 by 4 with their joints, and every other course shifts by half a brick.
    const float course = std::floor(y / 4), joint = std::fmod(x + std::fmod(course, 2.0f) * 5, 10.0f);
    if (std::fmod(y, 4.0f) < 0.8f || joint < 0.8f) return Color{0.72f, 0.67f, 0.60f};
    // `floor` gives all points of a brick the same value, so each brick has one shade.
    const float stone = Noise(std::floor((x + std::fmod(course, 2.0f) * 5) / 10) * 7, course * 5, 24);
    return Color{0.62f, 0.34f, 0.26f} * (0.75f + 0.4f * stone) * Grain(x, y, 25, 0.3f);
}

/// Someone who looks over the meadow; empty outside. `x` and `y` count from the middle of the face.
std::optional<Color> PaintPerson(float x, float y) {
    // Darkens to the right and downwards, as if light came from the upper left.
    const Color skin =
        Mix({0.88f, 0.66f, 0.52f}, {0.70f, 0.46f, 0.35f}, std::clamp((x + y / 2) / 70 + 0.4f, 0.0f, 1.0f));
    const float hair = Distance(x, y + 14, 47, 52);
    // The wavy upper limit makes a fringe: points of the face above it fall through to the hair.
    if (Distance(x, y, 38, 50) < 1 && y > -30 + 5 * std::sin(x / 7)) {
        const float side = std::abs(x);
        // `side` mirrors the eyes and brows. The pupil has to come before the white that surrounds
        // it.
        if (Distance(side - 15, y + 6, 3.5f, 4) < 1) return Color{0.12f, 0.10f, 0.10f};
        if (Distance(side - 15, y + 6, 7, 4.5f) < 1) return Color{0.95f, 0.95f, 0.93f};
        if (std::abs(y + 18) < 1.5f && side > 7 && side < 23) return Color{0.28f, 0.17f, 0.10f};
        if (Distance(x, y - 22, 13, 8) < 1 && y > 22) return Color{0.72f, 0.22f, 0.22f};
        if (std::abs(x - 2) < 1 && y > -2 && y < 11) return skin * 0.82f;
        return skin * Grain(x, y, 30, 0.10f);
    }
    if (hair < 1 && y < 30) return Color{0.33f, 0.20f, 0.11f} * Grain(x * 2.2f, y / 3, 31, 0.9f);
    if (y > 40 && y < 58 && std::abs(x) < 14) return skin * 0.85f;
    if (y >= 54 && Distance(x, y - 130, 78, 78) < 1)
        return (std::fmod(y, 16.0f) < 8 ? Color{0.78f, 0.12f, 0.14f} : Color{0.93f, 0.92f, 0.88f}) *
               Grain(x, y, 32, 0.25f);
    return {};
}

/// The colour of the landscape at a position, in pixels of the film.
Color Paint(float x, float y) {
    // The order of these tests is the depth of the scene. The sign precedes the house on which it
    // hangs, or the wall would hide it.
    if (const auto person = PaintPerson(x - 470, y - 225)) return *person;
    if (IsIn(x, y, 70, 174, 96, 17)) {
        const bool isInk = IsInk("BAKERY", 2, static_cast<int32_t>(x) - 83, static_cast<int32_t>(y) - 175);
        return isInk ? Color{0.97f, 0.95f, 0.85f} : Color{0.10f, 0.25f, 0.18f};
    }
    if (const auto house = PaintHouse(x - 40, y - 125, 160, 145, false)) return *house;
    if (const auto house = PaintHouse(x - 215, y - 100, 125, 172, true)) return *house;
    if (const auto house = PaintHouse(x - 700, y - 115, 160, 160, true)) return *house;
    // Noise added to the distance makes the edge of the crown ragged.
    const float leaves = Distance(x - 595, y - 130, 62, 70) + 0.35f * Noise(x / 9, y / 9, 40);
    if (leaves < 1.1f) return Color{0.25f, 0.43f, 0.14f} * Grain(x, y, 41, 1.1f) * (1.25f - y / 500);
    // Tested after the leaves, so the crown covers the top of the trunk.
    if (IsIn(x, y, 588, 150, 14, 128)) return Color{0.36f, 0.26f, 0.18f} * Grain(x * 2, y / 3, 42, 0.7f);
    // Pickets are 7 wide in steps of 17, joined by a rail around 274.
    const bool isFence = y > 262 && y < 300 && (std::fmod(x, 17.0f) < 7 || std::abs(y - 274) < 3);
    if (isFence && x > 350) return Color{0.93f, 0.93f, 0.91f} * Grain(x, y, 44, 0.12f);
    if (y > 258 + 5 * std::sin(x / 90)) return PaintGrass(x, y);
    if (y > 195 + 22 * std::sin(x / 110 + 1)) return Mix(PaintGrass(x, y), {0.55f, 0.68f, 0.70f}, 0.35f);
    return PaintSky(x, y);
}

}  // namespace

quality::Photograph DrawLandscape() {
    // The photograph has two pixels for each one of the film, horizontally and vertically.
    quality::Photograph picture{.name = "village", .width = 1800, .height = 800};
    // Rows are the outer loop, because the planes are filled by appending, row after row.
    for (uint32_t y = 0; y < picture.height; ++y)
        for (uint32_t x = 0; x < picture.width; ++x) {
            const Color color = Paint(static_cast<float>(x) / 2, static_cast<float>(y) / 2);
            const auto [red, green, blue] = color;
            // The luma weights of BT.709, applied to the colours as they are.
            const float luma = 0.2126f * red + 0.7152f * green + 0.0722f * blue;
            // Grain can lift luma above 1, so it is held to the video range of 16 to 235.
            picture.planes[0].push_back(std::clamp(16 + 219 * luma, 16.0f, 235.0f));
            // The divisor is twice 1 - 0.0722, which scales the difference to half either way.
            // Pure blue gives 128 + 112 = 240.
            picture.planes[1].push_back(128 + 224 * (blue - luma) / 1.8556f);
            picture.planes[2].push_back(128 + 224 * (red - luma) / 1.5748f);
        }
    return picture;
}
