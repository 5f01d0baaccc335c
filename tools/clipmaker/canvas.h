#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

/// A colour in RGB, each component from 0 to 1.
struct Color {
    float r, g, b;
};

Color Mix(Color a, Color b, float t);

struct Point {
    float x, y;
};

/// A picture in planar YUV. For 4:2:0 the chroma planes are half as wide and high, rounded up.
struct YuvPicture {
    int width = 0, height = 0, chromaWidth = (width + 1) / 2, chromaHeight = (height + 1) / 2;
    std::vector<uint16_t> y{}, u{}, v{};
};

/// Draws simple shapes with smooth (anti-aliased) edges, so that movement by less than a pixel is visible.
/// Coordinates are always those of a 640 x 360 picture, whatever the real size.
class Canvas {
public:
    static constexpr float kWidth = 640, kHeight = 360;

    Canvas(int width, int height);

    void Fill(Color color);
    /// Paints the band from y0 to y1 with a vertical gradient.
    void Gradient(float y0, float y1, Color top, Color bottom);
    void Ellipse(Point centre, float radiusX, float radiusY, Color color, float opacity = 1);
    void Disc(Point centre, float radius, Color color, float opacity = 1);
    void Box(Point topLeft, Point bottomRight, Color color, float opacity = 1);
    /// A convex polygon, its corners in clockwise order.
    void Polygon(const std::vector<Point>& corners, Color color, float opacity = 1);
    void Line(Point from, Point to, float width, Color color);
    /// Text of capital letters, digits and spaces; `height` is that of a letter.
    void Text(Point topLeft, float height, std::string_view text, Color color);
    /// Multiplies the brightness of everything drawn so far.
    void Dim(float brightness);
    /// Adds noise to everything drawn so far; each `seed` gives another pattern.
    void Grain(float amount, uint32_t seed);
    /// Replaces the odd lines by those of another canvas of the same size, as in an interlaced picture.
    void TakeOddLines(const Canvas& other);

    int Width() const { return width_; }
    int Height() const { return height_; }
    std::vector<uint8_t> Rgb() const;
    /// Converts to 4:2:0 with the BT.709 matrix and limited range, as in HD video.
    YuvPicture Yuv(int bitDepth) const;

private:
    template <class Coverage>
    void Paint(Point topLeft, Point bottomRight, Color color, float opacity, Coverage coverage);

    int width_, height_;
    float scaleX_, scaleY_;
    std::vector<Color> pixels_;
};
