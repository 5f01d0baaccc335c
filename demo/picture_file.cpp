#include "picture_file.h"

#include <algorithm>
#include <png.h>
#include <stdexcept>
#include <vector>

namespace {

/// Shares of the colour differences in red, green and blue.
struct Matrix {
    float redFromV, greenFromU, greenFromV, blueFromU;
};
constexpr Matrix kPhoto{1.402f, -0.344f, -0.714f, 1.772f};
constexpr Matrix kTelevision{1.575f, -0.187f, -0.468f, 1.856f};

void WritePixels(const std::filesystem::path& path, uint32_t width, uint32_t height, const void* pixels,
                 size_t pitch) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = width;
    image.height = height;
    image.format = PNG_FORMAT_BGR;
    image.flags = PNG_IMAGE_FLAG_FAST;
    if (!png_image_write_to_file(&image, path.c_str(), 0, pixels, static_cast<png_int_32>(pitch), nullptr)) {
        throw std::runtime_error("cannot write " + path.string() + ": " + image.message);
    }
}

uint8_t ToByte(float value) { return static_cast<uint8_t>(std::clamp(value * 255 + 0.5f, 0.0f, 255.0f)); }

}  // namespace

void WritePicture(const std::filesystem::path& path, const sim::SurfaceView& pixels) {
    const auto [width, height] = std::pair(pixels.layout.width, pixels.layout.height);
    std::vector<std::byte> colors;
    for (uint32_t y = 0; y < height; ++y) {
        const std::span row = pixels.Row(0, y);
        for (size_t x = 0; x < width; ++x) colors.insert(colors.end(), &row[4 * x], &row[4 * x] + 3);
    }
    WritePixels(path, width, height, colors.data(), size_t{3} * width);
}

void WritePicture(const std::filesystem::path& path, const sim::Frame& frame, const SampleRange& range) {
    const auto& [luma, u, v] = frame.planes;
    const size_t chromaWidth = frame.width / 2;
    const size_t rowsPerChromaRow = frame.height / (u.size() / chromaWidth);
    const float unit = static_cast<float>(1 << (range.bitDepth - 8));
    const float black = range.isPhoto ? 0 : 16 * unit;
    const float lumaRange = (range.isPhoto ? 255 : 219) * unit;
    const float chromaRange = (range.isPhoto ? 255 : 224) * unit;
    const Matrix& matrix = range.isPhoto ? kPhoto : kTelevision;

    std::vector<uint8_t> colors;
    colors.reserve(size_t{3} * frame.width * frame.height);
    for (size_t y = 0; y < frame.height; ++y) {
        for (size_t x = 0; x < frame.width; ++x) {
            const size_t chroma = y / rowsPerChromaRow * chromaWidth + std::min(x / 2, chromaWidth - 1);
            const float grey = (static_cast<float>(luma[y * frame.width + x]) - black) / lumaRange;
            const float du = (static_cast<float>(u[chroma]) - 128 * unit) / chromaRange;
            const float dv = (static_cast<float>(v[chroma]) - 128 * unit) / chromaRange;
            colors.push_back(ToByte(grey + matrix.blueFromU * du));
            colors.push_back(ToByte(grey + matrix.greenFromU * du + matrix.greenFromV * dv));
            colors.push_back(ToByte(grey + matrix.redFromV * dv));
        }
    }
    WritePixels(path, frame.width, frame.height, colors.data(), size_t{3} * frame.width);
}
