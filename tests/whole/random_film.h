#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <random>
#include <span>
#include <tuple>
#include <utility>

#include "mmd/host_records.h"
#include "simulator/host/surface_layout.h"
#include "support/light_formulas.h"

// Videos with random formats, colour spaces and rectangles, and the colours that must be seen according to
// the public standards alone. Colours are linear gradients, which every correct filter preserves, so a
// shifted video or shifted chroma is visible as an error.

namespace mmd {

using light_formulas::Color;

/// The matrix, range and chroma siting of a video's samples.
struct VideoCoding {
    enum class Siting : uint8_t { Middle, Left, TopLeft };

    double red = 0.299, blue = 0.114;  ///< luma coefficients of red and blue
    bool isFull = false;               ///< full range: 0 to 255; else 16 to 235
    Siting siting{};                   ///< where chroma samples lie between luma samples

    double LumaOf(const Color& rgb) const { return red * rgb[0] + (1 - red - blue) * rgb[1] + blue * rgb[2]; }
    /// Converts RGB to YCbCr, with values from 0 to 1 as in 8-bit samples.
    Color ToYuv(const Color& rgb) const {
        const double y = LumaOf(rgb);
        // Cb and Cr from -0.5 to 0.5, with the factors that follow from the luma coefficients.
        const double u = (rgb[2] - y) / (2 - 2 * blue), v = (rgb[0] - y) / (2 - 2 * red);
        if (isFull) return {y, 128 / 255.0 + u, 128 / 255.0 + v};
        return {(16 + 219 * y) / 255, (128 + 224 * u) / 255, (128 + 224 * v) / 255};
    }
};
inline constexpr VideoCoding kBt601Codes, kBt709Codes{.red = 0.2126, .blue = 0.0722},
    kWideCodes{.red = 0.2627, .blue = 0.0593};

/// The source and destination rectangles of a video, and its clockwise rotation in quarter turns.
struct VideoPlacement {
    HostRect source{}, destination{};
    uint32_t quarters = 0;

    bool IsTurned() const { return quarters % 2 == 1; }
    /// Source pixels for each output pixel, along the video's width and height.
    std::array<double, 2> Steps() const {
        const double across = destination.right - destination.left,
                     down = destination.bottom - destination.top;
        return {(source.right - source.left) / (IsTurned() ? down : across),
                (source.bottom - source.top) / (IsTurned() ? across : down)};
    }
    /// The point of the video that is seen at a point of the output.
    std::array<double, 2> PointOf(double x, double y) const {
        double across = (x - destination.left) / (destination.right - destination.left),
               down = (y - destination.top) / (destination.bottom - destination.top);
        // These are positions in the output, from 0 to 1. Rotated back, they become positions in the video.
        if (quarters == 1) std::tie(across, down) = std::pair(down, 1 - across);
        if (quarters == 2) std::tie(across, down) = std::pair(1 - across, 1 - down);
        if (quarters == 3) std::tie(across, down) = std::pair(1 - down, across);
        return {source.left + across * (source.right - source.left),
                source.top + down * (source.bottom - source.top)};
    }
};

/// Surface format with four half floats for each pixel.
constexpr uint32_t kHalfFloats = 113;

/// A video whose pictures all have the same gradient.
struct RandomVideo {
    uint32_t format = 0, width = 0, height = 0;
    VideoCoding codes{};
    VideoPlacement place{};
    /// red, green, blue: the value in the centre, and its change across and down
    std::array<std::array<double, 3>, 3> colors{};

    Color At(double x, double y) const {
        Color color;
        for (size_t i = 0; i < 3; ++i)
            color[i] = colors[i][0] + colors[i][1] * (x / width - 0.5) + colors[i][2] * (y / height - 0.5);
        return color;
    }
    void Paint(const sim::SurfaceView& picture) const {
        const size_t planes = format == sim::kNv12 || format == sim::kP010 ? 2 : 1;
        for (size_t plane = 0; plane < planes; ++plane)
            for (uint32_t y = 0; y < height >> plane; ++y) PaintRow(picture.Row(plane, y), plane, y);
    }
    /// Draws the video's picture on a new surface.
    template <typename Device>
    auto MakePicture(Device& device) const {
        const auto picture = device.CreateSurface({.width = width, .height = height, .format = format});
        Paint(device.View(picture));
        return picture;
    }

private:
    void PaintRow(std::span<std::byte> row, size_t plane, uint32_t y) const;
};

/// Draws row `y` of a plane: of a packed picture, of luma, or of chroma.
inline void RandomVideo::PaintRow(std::span<std::byte> row, size_t plane, uint32_t y) const {
    if (format == kHalfFloats) {  // with half the linear light of white
        constexpr std::array<uint16_t, 4> kPixel{0x3800, 0x3800, 0x3800, 0x3C00};  // 0.5, and 1 for alpha
        for (uint32_t x = 0; x < width; ++x)
            std::memcpy(&row[x * sizeof(kPixel)], kPixel.data(), sizeof(kPixel));
        return;
    }
    // Writes a value from 0 to 1 as the sample with this index. Ten-bit samples are four times the 8-bit
    // ones, and lie at the upper end of 16 bits.
    const auto store = [&](size_t index, double value) {
        if (format == sim::kP010) {
            const auto code = static_cast<uint32_t>(std::lround(value * 1020)) << 6;
            row[2 * index] = std::byte(code & 0xFF), row[2 * index + 1] = std::byte(code >> 8);
        } else {
            row[index] = std::byte(std::lround(value * 255));
        }
    };
    // The colour at a position of the luma plane, or of a packed pixel.
    const auto at = [&](double x, double line) { return codes.ToYuv(At(x, line)); };
    const double middle = y + 0.5;
    for (uint32_t x = 0; x < width; ++x) {
        const double left = x + 0.5;
        if (format == sim::kXrgb8888 || format == sim::kArgb8888) {
            const Color rgb = At(left, middle);
            // In memory: blue, green, red and alpha.
            for (size_t i = 0; i < 4; ++i) store(4 * x + i, i == 3 ? 1 : rgb[2 - i]);
        } else if (format == sim::kYuy2) {
            // The chroma of a pair is that of its first pixel.
            store(2 * x, at(left, middle)[0]);
            store(2 * x + 1, at(x % 2 == 0 ? left : left - 1, middle)[x % 2 == 0 ? 1 : 2]);
        } else if (plane == 0) {
            store(x, at(left, middle)[0]);
        } else if (x % 2 == 0) {
            // A chroma sample is shared by 2 x 2 pixels, and has the colour at its siting.
            const bool isLeft = codes.siting != VideoCoding::Siting::Middle,
                       isAbove = codes.siting == VideoCoding::Siting::TopLeft;
            const Color yuv = at(isLeft ? left : x + 1, 2 * y + (isAbove ? 0.5 : 1));
            store(x, yuv[1]), store(x + 1, yuv[2]);
        }
    }
}

/// Makes random videos, always the same ones for the same seed.
class RandomVideoMaker {
public:
    explicit RandomVideoMaker(uint32_t seed) : random_(seed) {}

    int Pick(int count) { return static_cast<int>(random_() % static_cast<uint32_t>(count)); }
    template <typename List>
    const auto& OneOf(const List& all) {
        return all[static_cast<size_t>(Pick(static_cast<int>(std::size(all))))];
    }
    /// A video in full or cropped, in its own size or scaled.
    RandomVideo Make(uint32_t format, int outputWidth, int outputHeight) {
        RandomVideo film{.format = format,
                         .width = static_cast<uint32_t>(2 * (24 + Pick(32))),
                         .height = static_cast<uint32_t>(2 * (20 + Pick(24)))};
        const auto width = static_cast<int>(film.width), height = static_cast<int>(film.height);
        HostRect& from = film.place.source;
        from = {0, 0, width, height};
        if (Pick(2) == 0) from = {Pick(8), Pick(8), width - Pick(8), height - Pick(8)};
        HostRect& to = film.place.destination;
        to = {0, 0, outputWidth, outputHeight};
        const int across = from.right - from.left, down = from.bottom - from.top;
        // 0: fills the output; 1: zoomed; 2: not scaled; 3, 4: scaled to a random size.
        const int way = Pick(5);
        if (way == 1) {  // zoomed, so that only a part is seen
            to = {-Pick(40), -Pick(40), outputWidth + Pick(40), outputHeight + Pick(40)};
        } else if (way != 0) {
            const int newWidth = way == 2 ? across : std::min(across / 2 + Pick(2 * across), outputWidth),
                      newHeight = way == 2 ? down : std::min(down / 2 + Pick(2 * down), outputHeight);
            const int left = Pick(outputWidth - newWidth + 1), top = Pick(outputHeight - newHeight + 1);
            to = {left, top, left + newWidth, top + newHeight};
        }
        // Changes across and down of at most 0.7 in all keep each colour nearly within 0 to 1.
        for (auto& [middle, x, y] : film.colors) {
            middle = 0.4 + 0.05 * Pick(5);  // 0.4 to 0.6
            x = 0.05 * (Pick(15) - 7);
            y = (0.7 - std::abs(x)) * (Pick(3) - 1);
        }
        return film;
    }

private:
    std::mt19937 random_;
};

}  // namespace mmd
