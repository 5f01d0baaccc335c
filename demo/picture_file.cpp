/*
 * Turns surfaces and YUV frames into packed rows of three bytes a pixel, and writes such pictures
 * as PNG files through libpng. Both forms of TakePicture fill the same blue, green, red layout,
 * which Exposure, Cut and WritePicture rely on. Exposure collects sums with Add and divides them
 * in Develop.
 */
#include "picture_file.h"

#include <algorithm>
#include <png.h>
#include <stdexcept>
#include <vector>

namespace {

/// How much of U and V is added to luma for each colour.
struct Matrix {
    float redFromV, greenFromU, greenFromV, blueFromU;
};
constexpr Matrix kPhoto{1.402f, -0.344f, -0.714f, 1.772f};       // BT.601
constexpr Matrix kTelevision{1.575f, -0.187f, -0.468f, 1.856f};  // BT.709

// Expects 0 to 1 and rounds by adding a half: 0.5 gives 128. Values outside are clamped before the
// cast, which would be undefined for them.
uint8_t ToByte(float value) { return static_cast<uint8_t>(std::clamp(value * 255 + 0.5f, 0.0f, 255.0f)); }

}  // namespace

Picture TakePicture(const sim::SurfaceView& pixels) {
    Picture picture{pixels.layout.width, pixels.layout.height};
    for (uint32_t y = 0; y < picture.height; ++y) {
        const std::span row = pixels.Row(0, y);
        for (size_t x = 0; x < picture.width; ++x)
            for (size_t i = 0; i < 3; ++i) picture.colors.push_back(std::to_integer<uint8_t>(row[4 * x + i]));
    }
    return picture;
}

Picture TakePicture(const sim::Frame& frame, const SampleRange& range) {
    const auto& [luma, u, v] = frame.planes;
    const size_t chromaWidth = frame.width / 2;
    // Finds the vertical subsampling from the plane's size: 640x360 with 57600 values of U has 180
    // chroma rows, so 2 rows share one.
    const size_t rowsPerChromaRow = frame.height / (u.size() / chromaWidth);
    // Studio levels are given for 8 bits and scaled up: with 10 bits the unit is 4, so black is 64
    // and the luma range 876.
    const float unit = static_cast<float>(1 << (range.bitDepth - 8));
    const float black = range.isPhoto ? 0 : 16 * unit;
    const float lumaRange = (range.isPhoto ? 255 : 219) * unit;
    const float chromaRange = (range.isPhoto ? 255 : 224) * unit;
    const Matrix& matrix = range.isPhoto ? kPhoto : kTelevision;

    Picture picture{frame.width, frame.height};
    std::vector<uint8_t>& colors = picture.colors;
    for (size_t y = 0; y < frame.height; ++y) {
        for (size_t x = 0; x < frame.width; ++x) {
            // With an odd width the last pixel has no chroma column of its own and takes the one
            // before.
            const size_t chroma = y / rowsPerChromaRow * chromaWidth + std::min(x / 2, chromaWidth - 1);
            const float grey = (static_cast<float>(luma[y * frame.width + x]) - black) / lumaRange;
            const float du = (static_cast<float>(u[chroma]) - 128 * unit) / chromaRange;
            const float dv = (static_cast<float>(v[chroma]) - 128 * unit) / chromaRange;
            colors.push_back(ToByte(grey + matrix.blueFromU * du));
            colors.push_back(ToByte(grey + matrix.greenFromU * du + matrix.greenFromV * dv));
            colors.push_back(ToByte(grey + matrix.redFromV * dv));
        }
    }
    return picture;
}

void Exposure::Add(const Picture& picture) {
    last_ = picture;
    // New sums start at zero. The pictures must have the same size, or the sums no longer match
    // last_.
    sums_.resize(picture.colors.size());
    for (size_t i = 0; i < sums_.size(); ++i) sums_[i] += picture.colors[i];
    ++count_;
}

Picture Exposure::Develop() const {
    Picture picture = last_;
    // Rounds down: 10 and 13 give 11. Before the first Add there are no sums, so nothing is
    // divided by zero.
    for (size_t i = 0; i < sums_.size(); ++i) picture.colors[i] = static_cast<uint8_t>(sums_[i] / count_);
    return picture;
}

Picture Cut(const Picture& picture, const mmd::HostRect& part) {
    Picture cut{static_cast<uint32_t>(part.right - part.left), static_cast<uint32_t>(part.bottom - part.top)};
    for (int32_t y = part.top; y < part.bottom; ++y) {
        // The part must lie within the picture, as nothing checks it; right and bottom are
        // exclusive.
        const auto row = picture.colors.begin() + 3 * (y * static_cast<int32_t>(picture.width) + part.left);
        cut.colors.insert(cut.colors.end(), row, row + 3 * static_cast<int32_t>(cut.width));
    }
    return cut;
}

void WritePicture(const std::filesystem::path& path, const Picture& picture) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = picture.width;
    image.height = picture.height;
    image.format = PNG_FORMAT_BGR;
    image.flags = PNG_IMAGE_FLAG_FAST;
    // A row stride of 0 tells libpng that the rows are packed without gaps.
    if (!png_image_write_to_file(&image, path.c_str(), 0, picture.colors.data(), 0, nullptr))
        throw std::runtime_error("cannot write " + path.string() + ": " + image.message);
}

void WritePicture(const std::filesystem::path& path, const sim::Frame& frame, const SampleRange& range) {
    WritePicture(path, TakePicture(frame, range));
}
