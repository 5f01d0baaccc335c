/*
 * Rasterises shapes, text and noise into an array of float RGB pixels, and converts the result to
 * 8-bit RGB or planar YUV. The shape methods describe themselves to Paint by a bounding box and a
 * function for the signed distance to the edge; Paint maps pixels to the 640 x 360 coordinates and
 * blends. Drawing order matters, as each call works on what is already in the pixels. Values may
 * leave the range 0 to 1 meanwhile, since clamping happens only in Sample, on conversion.
 */
#include "canvas.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>

namespace {

/// A font of 5 x 7 dots: a byte per row, the leftmost dot in bit 4.
using Glyph = std::array<uint8_t, 7>;

// Find indexes this table by c - '0' and the next by c - 'A', so the entries must stay in
// character order.
constexpr Glyph kDigits[] = {
    {0x0E, 0x11, 0x13, 0x15, 0x19, 0x11, 0x0E}, {0x04, 0x0C, 0x04, 0x04, 0x04, 0x04, 0x0E},
    {0x0E, 0x11, 0x01, 0x02, 0x04, 0x08, 0x1F}, {0x1F, 0x02, 0x04, 0x02, 0x01, 0x11, 0x0E},
    {0x02, 0x06, 0x0A, 0x12, 0x1F, 0x02, 0x02}, {0x1F, 0x10, 0x1E, 0x01, 0x01, 0x11, 0x0E},
    {0x06, 0x08, 0x10, 0x1E, 0x11, 0x11, 0x0E}, {0x1F, 0x01, 0x02, 0x04, 0x08, 0x08, 0x08},
    {0x0E, 0x11, 0x11, 0x0E, 0x11, 0x11, 0x0E}, {0x0E, 0x11, 0x11, 0x0F, 0x01, 0x02, 0x0C},
};

constexpr Glyph kLetters[] = {
    {0x0E, 0x11, 0x11, 0x1F, 0x11, 0x11, 0x11}, {0x1E, 0x11, 0x11, 0x1E, 0x11, 0x11, 0x1E},
    {0x0E, 0x11, 0x10, 0x10, 0x10, 0x11, 0x0E}, {0x1E, 0x11, 0x11, 0x11, 0x11, 0x11, 0x1E},
    {0x1F, 0x10, 0x10, 0x1E, 0x10, 0x10, 0x1F}, {0x1F, 0x10, 0x10, 0x1E, 0x10, 0x10, 0x10},
    {0x0E, 0x11, 0x10, 0x17, 0x11, 0x11, 0x0E}, {0x11, 0x11, 0x11, 0x1F, 0x11, 0x11, 0x11},
    {0x0E, 0x04, 0x04, 0x04, 0x04, 0x04, 0x0E}, {0x07, 0x02, 0x02, 0x02, 0x02, 0x12, 0x0C},
    {0x11, 0x12, 0x14, 0x18, 0x14, 0x12, 0x11}, {0x10, 0x10, 0x10, 0x10, 0x10, 0x10, 0x1F},
    {0x11, 0x1B, 0x15, 0x15, 0x11, 0x11, 0x11}, {0x11, 0x19, 0x15, 0x13, 0x11, 0x11, 0x11},
    {0x0E, 0x11, 0x11, 0x11, 0x11, 0x11, 0x0E}, {0x1E, 0x11, 0x11, 0x1E, 0x10, 0x10, 0x10},
    {0x0E, 0x11, 0x11, 0x11, 0x15, 0x12, 0x0D}, {0x1E, 0x11, 0x11, 0x1E, 0x14, 0x12, 0x11},
    {0x0F, 0x10, 0x10, 0x0E, 0x01, 0x01, 0x1E}, {0x1F, 0x04, 0x04, 0x04, 0x04, 0x04, 0x04},
    {0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x0E}, {0x11, 0x11, 0x11, 0x11, 0x11, 0x0A, 0x04},
    {0x11, 0x11, 0x11, 0x15, 0x15, 0x1B, 0x11}, {0x11, 0x11, 0x0A, 0x04, 0x0A, 0x11, 0x11},
    {0x11, 0x11, 0x0A, 0x04, 0x04, 0x04, 0x04}, {0x1F, 0x01, 0x02, 0x04, 0x08, 0x10, 0x1F},
};

// Any other character, such as a space or a small letter, gets a glyph without dots: Text draws
// nothing but still advances.
Glyph Find(char c) {
    if (c >= '0' && c <= '9') return kDigits[c - '0'];
    if (c >= 'A' && c <= 'Z') return kLetters[c - 'A'];
    return {};
}

uint16_t Sample(float value, int bitDepth, float range, float zero) {
    const float scale = static_cast<float>(1 << (bitDepth - 8));
    const float top = 255 * scale;
    return static_cast<uint16_t>(std::clamp((value * range + zero) * scale + 0.5f, 0.0f, top));
}

}  // namespace

Color Mix(Color a, Color b, float t) {
    return {a.r + (b.r - a.r) * t, a.g + (b.g - a.g) * t, a.b + (b.b - a.b) * t};
}

Canvas::Canvas(int width, int height)
    : width_(width),
      height_(height),
      scaleX_(static_cast<float>(width) / kWidth),
      scaleY_(static_cast<float>(height) / kHeight),
      pixels_(static_cast<size_t>(width) * height) {}

/// Paints a shape. `coverage` returns for a point how far inside the shape it lies, in pixels; this makes its
/// edge smooth.
template <class Coverage>
void Canvas::Paint(Point topLeft, Point bottomRight, Color color, float opacity, Coverage coverage) {
    // The box grows by a pixel or so on each side, as the smooth edge reaches half a pixel beyond
    // the shape, and is cut to the canvas so that shapes may lie partly or wholly outside.
    const int left = std::max(0, static_cast<int>(topLeft.x * scaleX_) - 1);
    const int top = std::max(0, static_cast<int>(topLeft.y * scaleY_) - 1);
    const int right = std::min(width_, static_cast<int>(bottomRight.x * scaleX_) + 2);
    const int bottom = std::min(height_, static_cast<int>(bottomRight.y * scaleY_) + 2);
    for (int y = top; y < bottom; ++y) {
        for (int x = left; x < right; ++x) {
            const Point at{(static_cast<float>(x) + 0.5f) / scaleX_,
                           (static_cast<float>(y) + 0.5f) / scaleY_};
            // `coverage` answers in canvas units, positive inside; scaleY_ turns that into pixels.
            // A pixel centre right on the edge is half covered; at 1280 x 720, one 0.1 units
            // inside gets 0.1 * 2 + 0.5 = 0.7.
            const float covered = std::clamp(coverage(at) * scaleY_ + 0.5f, 0.0f, 1.0f);
            if (covered <= 0) continue;
            Color& pixel = pixels_[static_cast<size_t>(y) * width_ + x];
            pixel = Mix(pixel, color, covered * opacity);
        }
    }
}

void Canvas::Fill(Color color) { std::ranges::fill(pixels_, color); }

void Canvas::Gradient(float y0, float y1, Color top, Color bottom) {
    const int first = std::max(0, static_cast<int>(y0 * scaleY_));
    const int last = std::min(height_, static_cast<int>(std::ceil(y1 * scaleY_)));
    for (int y = first; y < last; ++y) {
        // The first row may start slightly above y0, as its position was rounded down, which makes
        // t negative. The clamp below then keeps the pure top colour.
        const float t = (static_cast<float>(y) / scaleY_ - y0) / (y1 - y0);
        std::fill_n(pixels_.begin() + static_cast<ptrdiff_t>(y) * width_, width_,
                    Mix(top, bottom, std::clamp(t, 0.0f, 1.0f)));
    }
}

void Canvas::Ellipse(Point centre, float radiusX, float radiusY, Color color, float opacity) {
    const float smaller = std::min(radiusX, radiusY);
    Paint({centre.x - radiusX, centre.y - radiusY}, {centre.x + radiusX, centre.y + radiusY}, color, opacity,
          [=](Point p) {
              // Inside the brackets is 0 on the outline and 1 at the centre; the smaller radius
              // scales it to a length. For a circle this is the exact distance to the edge,
              // otherwise an approximation. Both radii must be above zero.
              return (1 - std::hypot((p.x - centre.x) / radiusX, (p.y - centre.y) / radiusY)) * smaller;
          });
}

void Canvas::Disc(Point centre, float radius, Color color, float opacity) {
    Ellipse(centre, radius, radius, color, opacity);
}

void Canvas::Box(Point topLeft, Point bottomRight, Color color, float opacity) {
    Paint(topLeft, bottomRight, color, opacity, [=](Point p) {
        return std::min({p.x - topLeft.x, bottomRight.x - p.x, p.y - topLeft.y, bottomRight.y - p.y});
    });
}

void Canvas::Polygon(const std::vector<Point>& corners, Color color, float opacity) {
    // There must be at least one corner, as the bounds start from the first.
    Point low = corners[0], high = corners[0];
    for (const Point& c : corners) {
        low = {std::min(low.x, c.x), std::min(low.y, c.y)};
        high = {std::max(high.x, c.x), std::max(high.y, c.y)};
    }
    Paint(low, high, color, opacity, [&](Point p) {
        float inside = 1e9f;
        for (size_t i = 0; i < corners.size(); ++i) {
            const Point a = corners[i], b = corners[(i + 1) % corners.size()];
            // Divided by the edge's length, the cross product is the signed distance from its
            // line. With y pointing down, clockwise corners make it positive inside: for the edge
            // (0,0) to (10,0) and the point (5,3) it is 30 / 10 = 3. The smallest distance over
            // the edges decides, which is why the shape must be convex.
            const float cross = (b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x);
            inside = std::min(inside, cross / std::hypot(b.x - a.x, b.y - a.y));
        }
        return inside;
    });
}

void Canvas::Line(Point from, Point to, float width, Color color) {
    // `length` is the squared length, which the projection below divides by, so the two ends must
    // differ.
    const float dx = to.x - from.x, dy = to.y - from.y, length = dx * dx + dy * dy;
    Paint({std::min(from.x, to.x) - width, std::min(from.y, to.y) - width},
          {std::max(from.x, to.x) + width, std::max(from.y, to.y) + width}, color, 1, [=](Point p) {
              // t is the position of the nearest point on the line, 0 at `from` and 1 at `to`.
              // Clamping it gives round ends that reach half the width beyond them.
              const float t = std::clamp(((p.x - from.x) * dx + (p.y - from.y) * dy) / length, 0.0f, 1.0f);
              return width / 2 - std::hypot(p.x - from.x - t * dx, p.y - from.y - t * dy);
          });
}

void Canvas::Text(Point topLeft, float height, std::string_view text, Color color) {
    const float dot = height / 7;
    Point at = topLeft;
    for (char c : text) {
        const Glyph glyph = Find(c);
        for (int row = 0; row < 7; ++row) {
            for (int column = 0; column < 5; ++column) {
                if (!(glyph[row] >> (4 - column) & 1)) continue;
                const Point corner{at.x + dot * static_cast<float>(column),
                                   at.y + dot * static_cast<float>(row)};
                Box(corner, {corner.x + dot, corner.y + dot}, color);
            }
        }
        // Five columns and one empty one: at height 14 a dot is 2 units and letters start 12
        // apart.
        at.x += dot * 6;
    }
}

void Canvas::Dim(float brightness) {
    for (Color& pixel : pixels_) pixel = {pixel.r * brightness, pixel.g * brightness, pixel.b * brightness};
}

void Canvas::Grain(float amount, uint32_t seed) {
    // Xorshift never leaves state 0, so the 1 added here is what makes seed 0 work.
    uint32_t state = seed * 0x9E3779B1u + 1;
    for (Color& pixel : pixels_) {
        state ^= state << 13;
        state ^= state >> 17;
        state ^= state << 5;
        // The upper 24 bits fit a float exactly and give 0 to just below 1, so noise is centred on
        // zero, within half of `amount`. All three components get the same value, which leaves the
        // grain colourless.
        const float noise = (static_cast<float>(state >> 8) / (1 << 24) - 0.5f) * amount;
        pixel = {pixel.r + noise, pixel.g + noise, pixel.b + noise};
    }
}

void Canvas::TakeOddLines(const Canvas& other) {
    for (int y = 1; y < height_; y += 2) {
        std::copy_n(other.pixels_.begin() + ptrdiff_t{y} * width_, width_,
                    pixels_.begin() + ptrdiff_t{y} * width_);
    }
}

std::vector<uint8_t> Canvas::Rgb() const {
    std::vector<uint8_t> bytes;
    bytes.reserve(pixels_.size() * 3);
    for (const Color& pixel : pixels_) {
        for (float c : {pixel.r, pixel.g, pixel.b})
            bytes.push_back(static_cast<uint8_t>(Sample(c, 8, 255, 0)));
    }
    return bytes;
}

YuvPicture Canvas::Yuv(int bitDepth) const {
    const auto luma = [](Color c) { return 0.2126f * c.r + 0.7152f * c.g + 0.0722f * c.b; };
    YuvPicture out{width_, height_};
    for (const Color& pixel : pixels_) out.y.push_back(Sample(luma(pixel), bitDepth, 219, 16));
    for (int y = 0; y < out.chromaHeight; ++y) {
        for (int x = 0; x < out.chromaWidth; ++x) {
            Color sum{};
            for (int corner = 0; corner < 4; ++corner) {
                // Each chroma sample averages a block of 2 x 2 pixels. With an odd size the block
                // would cross the border, so the last column or row counts twice: at width 5, x =
                // 2 reads columns 4 and 4.
                const int px = std::min(2 * x + corner % 2, width_ - 1);
                const int py = std::min(2 * y + corner / 2, height_ - 1);
                const Color& pixel = pixels_[static_cast<size_t>(py) * width_ + px];
                sum = {sum.r + pixel.r / 4, sum.g + pixel.g / 4, sum.b + pixel.b / 4};
            }
            // The divisors are 2 * (1 - 0.0722) and, for v, 2 * (1 - 0.2126), which bring the
            // differences to -0.5 to 0.5. Pure blue gives 0.5 * 224 + 128 = 240.
            out.u.push_back(Sample((sum.b - luma(sum)) / 1.8556f, bitDepth, 224, 128));
            out.v.push_back(Sample((sum.r - luma(sum)) / 1.5748f, bitDepth, 224, 128));
        }
    }
    return out;
}
