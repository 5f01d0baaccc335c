/*
 * Paints the pictures of synthetic films onto canvases. A scene is a plain function of time that
 * fixes positions and colours in coordinates of about 640 by 360, whatever size the film has.
 * DrawAt makes a canvas of the film's size, lets the scene paint on it, then puts the label, the
 * noise and the fading on top, in that order; Draw calls it once, Weave twice. Nothing is
 * remembered between pictures and what looks random comes from Scatter, so a picture can be drawn
 * alone, in any order or on several threads. Within a scene later shapes cover earlier ones, which
 * makes the order of calls matter.
 */
#include "film.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr float kPi = std::numbers::pi_v<float>;
constexpr Color kWhite{1, 1, 1}, kBlack{0, 0, 0};

// Turns run clockwise from the top, because y grows downwards: with a radius of 80 around (320,
// 140), 0 turns give (320, 60) and 0.25 turns give (400, 140). Whole turns may be added freely, so
// callers needn't reduce a growing time.
Point Around(Point centre, float radius, float turns) {
    return {centre.x + radius * std::sin(2 * kPi * turns), centre.y - radius * std::cos(2 * kPi * turns)};
}

/// A pseudo-random number between 0 and 1, always the same one for an index.
float Scatter(int index) {
    // Unsigned arithmetic wraps on overflow, which the mixing relies on; with a signed type it
    // would be undefined.
    uint32_t mixed = static_cast<uint32_t>(index) * 0x9E3779B1u;
    mixed = (mixed ^ mixed >> 15) * 0x85EBCA77u;
    mixed = (mixed ^ mixed >> 13) * 0xC2B2AE3Du;
    // Keeps the upper 16 bits, so the result may be 0 but stays below 1. Index 0 passes through
    // the mixing unchanged and gives exactly 0.
    return static_cast<float>(mixed >> 16) / 65536;
}

void Cloud(Canvas& canvas, Point at, float size) {
    const Color color{1, 0.86f, 0.8f};
    canvas.Ellipse(at, 1.6f * size, 0.4f * size, color, 0.8f);
    canvas.Disc({at.x - 0.5f * size, at.y - 0.2f * size}, 0.5f * size, color, 0.8f);
    canvas.Disc({at.x + 0.4f * size, at.y - 0.3f * size}, 0.6f * size, color, 0.8f);
}

void Boat(Canvas& canvas, Point keel) {
    const auto [x, y] = keel;
    canvas.Polygon({{x - 46, y - 14}, {x + 50, y - 14}, {x + 34, y + 6}, {x - 34, y + 6}},
                   {0.45f, 0.2f, 0.1f});
    canvas.Line({x, y - 14}, {x, y - 100}, 3, {0.3f, 0.2f, 0.15f});
    canvas.Polygon({{x + 4, y - 96}, {x + 44, y - 22}, {x + 4, y - 22}}, {0.98f, 0.97f, 0.9f});
    canvas.Polygon({{x - 4, y - 84}, {x - 4, y - 22}, {x - 34, y - 22}}, {0.85f, 0.2f, 0.2f});
}

void Lighthouse(Canvas& canvas, float time) {
    const Point lamp{520, 92};
    // Swings between -1 and 1 and repeats after about 38 pictures (12 pi). The far end of the beam
    // is 40 high and moves up to 60 up or down. The beam comes first so that the tower and the
    // lamp cover its near end.
    const float beam = std::sin(time / 6);
    canvas.Polygon({lamp, {lamp.x - 420, lamp.y + 10 + 60 * beam}, {lamp.x - 420, lamp.y - 30 + 60 * beam}},
                   {1, 0.95f, 0.6f}, 0.35f);
    for (int band = 0; band < 5; ++band) {
        const float top = 104 + 26 * static_cast<float>(band), bottom = top + 26;
        // Half the tower's width, growing by 2.6 with each band. The lower edge of one band equals
        // the upper edge of the next, so the sides stay straight: the first band goes from 14 to
        // 16.6, and the last ends at y = 234, where the rock begins.
        const float upper = 14 + (top - 104) / 10, lower = 14 + (bottom - 104) / 10;
        canvas.Polygon({{520 - upper, top}, {520 + upper, top}, {520 + lower, bottom}, {520 - lower, bottom}},
                       band % 2 ? kWhite : Color{0.8f, 0.1f, 0.1f});
    }
    canvas.Box({506, 82}, {534, 104}, {0.2f, 0.2f, 0.25f});
    canvas.Disc(lamp, 8, {1, 1, 0.7f});
    canvas.Polygon({{520, 66}, {540, 82}, {500, 82}}, {0.8f, 0.1f, 0.1f});
    canvas.Polygon({{470, 234}, {570, 234}, {640, 270}, {430, 270}}, {0.25f, 0.22f, 0.2f});
}

// The house's number alone decides its height, its colour and which windows are lit, so a house
// keeps its looks while the camera moves past. The height lies between 110 and 180 above the
// pavement at y = 270.
void House(Canvas& canvas, int number, float left) {
    const float height = 110 + 70 * Scatter(number);
    const Color wall = Mix({0.35f, 0.2f, 0.2f}, {0.25f, 0.3f, 0.45f}, Scatter(number + 100));
    canvas.Box({left, 270 - height}, {left + 104, 270}, wall);
    canvas.Polygon({{left + 52, 236 - height}, {left + 110, 270 - height}, {left - 6, 270 - height}},
                   {0.3f, 0.12f, 0.1f});
    for (int window = 0; window < 9; ++window) {
        const float x = left + 12 + 30 * static_cast<float>(window % 3);
        const float y = 284 - height + 34 * static_cast<float>(window / 3);
        const bool lit = Scatter(number * 9 + window) > 0.4f;
        // Low houses have no room for the bottom row. At a height of 110 the rows start at y =
        // 174, 208 and 242, and the last is left out; at 180 they start at 104, 138 and 172 and
        // stay.
        if (y > 236) continue;
        canvas.Box({x, y}, {x + 20, y + 22}, lit ? Color{1, 0.85f, 0.4f} : Color{0.1f, 0.12f, 0.2f});
        canvas.Line({x + 10, y}, {x + 10, y + 22}, 2, wall);
    }
}

void Car(Canvas& canvas, Point at, float turns) {
    const auto [x, y] = at;
    canvas.Polygon({{x + 132, y - 18}, {x + 260, y - 6}, {x + 260, y + 22}, {x + 132, y - 8}}, {1, 1, 0.7f},
                   0.4f);
    canvas.Polygon({{x + 28, y - 52}, {x + 82, y - 52}, {x + 104, y - 26}, {x + 12, y - 26}},
                   {0.1f, 0.5f, 0.7f});
    canvas.Polygon({{x + 32, y - 47}, {x + 54, y - 47}, {x + 54, y - 28}, {x + 20, y - 28}}, {0.8f, 0.9f, 1});
    canvas.Polygon({{x + 58, y - 47}, {x + 80, y - 47}, {x + 95, y - 28}, {x + 58, y - 28}}, {0.8f, 0.9f, 1});
    canvas.Box({x, y - 28}, {x + 134, y - 4}, {0.1f, 0.55f, 0.75f});
    canvas.Disc({x + 130, y - 16}, 5, {1, 1, 0.8f});
    for (float wheel : {28.0f, 104.0f}) {
        const Point hub{x + wheel, y - 2};
        canvas.Disc(hub, 15, {0.05f, 0.05f, 0.05f});
        canvas.Disc(hub, 8, {0.7f, 0.7f, 0.7f});
        // The spoke runs through the hub, from one side to the point half a turn further. It is
        // the one part of the car that shows the wheels turning.
        canvas.Line(Around(hub, 8, turns), Around(hub, 8, turns + 0.5f), 3, {0.2f, 0.2f, 0.2f});
    }
}

}  // namespace

void Harbour(Canvas& canvas, float time) {
    canvas.Gradient(0, 210, {0.12f, 0.2f, 0.5f}, {1, 0.6f, 0.3f});
    canvas.Disc({230, 180}, 52, {1, 0.85f, 0.5f}, 0.4f);
    canvas.Disc({230, 180}, 36, {1, 0.93f, 0.65f});
    Cloud(canvas, {120 + 1.5f * time, 70}, 40);
    Cloud(canvas, {330 + 2.5f * time, 110}, 28);
    canvas.Gradient(210, 360, {0.75f, 0.45f, 0.35f}, {0.03f, 0.15f, 0.3f});
    for (int wave = 0; wave < 60; ++wave) {
        const float depth = Scatter(wave), width = 10 + 50 * depth;
        // One random depth sets height, size and speed together, so that near waves are lower,
        // wider and faster: a depth of 0.5 gives y = 287, a width of 35 and 3 units per picture.
        // The remainder brings a wave back to x = -30 once it has passed 670.
        const float x = std::fmod(Scatter(wave + 60) * 700 + time * (1 + 4 * depth), 700.0f) - 30;
        canvas.Ellipse({x, 214 + 146 * depth}, width, 1 + 2 * depth, {0.9f, 0.75f, 0.6f}, 0.35f);
    }
    Lighthouse(canvas, time);
    Boat(canvas, {110 + 6 * time, 292 + 4 * std::sin(time / 3)});
}

void Street(Canvas& canvas, float time) {
    const float camera = 5 * time;
    canvas.Gradient(0, 270, {0.02f, 0.03f, 0.12f}, {0.2f, 0.15f, 0.35f});
    for (int star = 0; star < 50; ++star) {
        canvas.Disc({640 * Scatter(star), 150 * Scatter(star + 50)}, 1.2f, kWhite, Scatter(star + 99));
    }
    canvas.Disc({560, 60}, 24, {0.95f, 0.95f, 0.85f});
    // A disc in nearly the colour of the sky covers part of the moon and leaves a crescent.
    canvas.Disc({570, 54}, 22, {0.06f, 0.06f, 0.18f});
    // Houses stand 120 apart, and this is the number of the leftmost one that can still be seen.
    // At time 30 the camera is at 150, so house 1 is drawn at x = -30. Seven houses reach the
    // right edge even if the first is almost out of view. The time mustn't be negative, as the
    // conversion rounds towards zero.
    const int first = static_cast<int>(camera / 120);
    for (int house = first; house < first + 7; ++house) {
        House(canvas, house, 120 * static_cast<float>(house) - camera);
    }
    canvas.Box({0, 270}, {640, 284}, {0.4f, 0.4f, 0.42f});
    canvas.Box({0, 284}, {640, 360}, {0.16f, 0.16f, 0.18f});
    for (int dash = 0; dash < 9; ++dash) {
        // The dashes repeat every 90 units, so the remainder of the camera's position suffices to
        // move them without a visible jump.
        const float x = 90 * static_cast<float>(dash) - std::fmod(camera, 90.0f);
        canvas.Box({x, 322}, {x + 46, 327}, kWhite);
    }
    // The car gains 9 units per picture on a camera that itself moves 5, which makes 14 over the
    // road. One turn of the wheels in 7 pictures thus covers 98 units, close to the circumference
    // of a wheel with radius 15.
    Car(canvas, {40 + 9 * time, 316}, time / 7);
}

void TestCard(Canvas& canvas, float time) {
    canvas.Fill({0.5f, 0.5f, 0.5f});
    for (float x = 0; x < 640; x += 40) canvas.Box({x, 0}, {x + 1.5f, 360}, kWhite);
    for (float y = 0; y < 360; y += 40) canvas.Box({0, y}, {640, y + 1.5f}, kWhite);
    for (int bar = 0; bar < 8; ++bar) {
        const float x = 40 + 70 * static_cast<float>(bar);
        // Counts down from 7 to 0, with bit 2 for green, bit 1 for red and bit 0 for blue. That
        // orders the bars from bright to dark: 7 is white, 6 yellow, 5 cyan, and so on down to 1
        // for blue and 0 for black.
        const int left = 7 - bar;
        canvas.Box({x, 240}, {x + 70, 320},
                   {left & 2 ? 1.0f : 0.0f, left & 4 ? 1.0f : 0.0f, left & 1 ? 1.0f : 0.0f});
    }
    for (int line = 0; line < 24; ++line) {
        // Lines keep a distance of 5 while their thickness grows from 1 to almost 3, so the gaps
        // between them narrow from 4 to about 2.
        const float x = 44 + 5 * static_cast<float>(line), spread = 1 + static_cast<float>(line) / 12;
        canvas.Line({x, 80}, {x, 200}, spread, kBlack);
        canvas.Line({476, 80 + 5 * static_cast<float>(line)}, {596, 80 + 5 * static_cast<float>(line)},
                    spread, kBlack);
    }
    const Point centre{320, 140};
    canvas.Disc(centre, 96, kBlack);
    canvas.Disc(centre, 90, {0.95f, 0.95f, 0.9f});
    for (int hour = 0; hour < 12; ++hour) {
        const float turn = static_cast<float>(hour) / 12;
        canvas.Line(Around(centre, 74, turn), Around(centre, 86, turn), hour % 3 ? 2.0f : 5.0f, kBlack);
    }
    // The hands turn once in 720, 60 and 24 pictures. The first two start at about nine minutes
    // past ten.
    canvas.Line(centre, Around(centre, 48, 0.84f + time / 720), 8, {0.1f, 0.1f, 0.3f});
    canvas.Line(centre, Around(centre, 70, 0.15f + time / 60), 5, {0.1f, 0.1f, 0.3f});
    canvas.Line(centre, Around(centre, 80, time / 24), 2, {0.9f, 0.1f, 0.1f});
    canvas.Disc(centre, 6, {0.9f, 0.1f, 0.1f});
}

Canvas Film::Draw(int picture) const { return DrawAt(static_cast<float>(picture), picture); }

Canvas Film::Weave(int picture) const {
    const auto time = static_cast<float>(picture);
    Canvas canvas = DrawAt(time, picture);
    // Both drawings get the same picture number, so the label and the seed of the noise agree in
    // the two fields and just the scene, and a fade if there is one, moves on by half a picture.
    canvas.TakeOddLines(DrawAt(time + 0.5f, picture));
    return canvas;
}

Canvas Film::DrawAt(float time, int picture) const {
    Canvas canvas(width, height);
    scene(canvas, time);
    const std::string caption = title + " " + std::to_string(picture);
    const float length = 12 * static_cast<float>(caption.size());
    canvas.Box({12, 12}, {20 + length, 34}, kBlack, 0.6f);
    canvas.Text({16, 16}, 14, caption, kWhite);
    // The noise comes after the label and so covers it too. Its seed is the picture's number,
    // which varies it from picture to picture but repeats it when the film is drawn again.
    if (grain > 0) canvas.Grain(grain, static_cast<uint32_t>(picture));
    // Adding 1 keeps the first picture from being entirely black. With 16 pictures, picture 0 gets
    // a brightness of 1/8, picture 7 reaches 1, and the minimum holds it there for the rest.
    if (fade) canvas.Dim(std::min(1.0f, (time + 1) / (static_cast<float>(pictures) / 2)));
    return canvas;
}
