#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

/// Linear mixes of these look natural enough for test pictures; components run from 0 to 1.
struct Color {
    float r, g, b;
};

Color Mix(Color a, Color b, float t);

struct Point {
    float x, y;
};

/// Three planes of samples. `chromaWidth` and `chromaHeight` are half the picture's, rounded up.
struct YuvPicture {
    int width, height, chromaWidth = (width + 1) / 2, chromaHeight = (height + 1) / 2;
    std::vector<uint16_t> y{}, u{}, v{};
};

/// A picture on which scenes are drawn in units of a 640 x 360 sheet, whatever its size in pixels. Edges are
/// smooth, so that slow movement stays visible.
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
    /// Capital letters, digits and blanks; `height` is that of a capital.
    void Text(Point topLeft, float height, std::string_view text, Color color);
    /// Multiplies everything drawn so far.
    void Dim(float brightness);
    /// Adds noise to everything drawn so far, another pattern for each `seed`.
    void Grain(float amount, uint32_t seed);
    /// Those of another canvas of the same size.
    void TakeOddLines(const Canvas& other);

    int Width() const { return width_; }
    int Height() const { return height_; }
    std::vector<uint8_t> Rgb() const;
    /// 4:2:0 samples in the range and with the matrix of high-definition television.
    YuvPicture Yuv(int bitDepth) const;

private:
    template <class Coverage>
    void Paint(Point topLeft, Point bottomRight, Color color, float opacity, Coverage coverage);

    int width_, height_;
    float scaleX_, scaleY_;
    std::vector<Color> pixels_;
};
