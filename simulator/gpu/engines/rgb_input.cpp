/*
 * Reads an RGB surface from GPU memory and computes limited-range luma and interleaved chroma at
 * half the resolution. The order of the colours comes from the memory block's description, the
 * weights from the picture's size. The returned picture points into the object's own two buffers,
 * which each call fills anew.
 */
#include "simulator/gpu/engines/rgb_input.h"

#include <cmath>
#include <cstdint>

namespace sim {
namespace {

/// Share of red and blue in luma.
struct Weights {
    float red, blue;
};
constexpr Weights kBt601{0.299f, 0.114f}, kBt709{0.2126f, 0.0722f};
constexpr size_t kStandardPixels = 768 * 576;

}  // namespace

PictureMemory RgbInput::Convert(const Work& work, uint64_t address, size_t pitch, size_t width, size_t height,
                                bool hasTenBits, uint64_t kept, bool isTiled) {
    constexpr size_t kPixelBytes = 4;
    // The last row needs only its pixels, not a whole pitch.
    const std::span<const std::byte> pixels =
        work.ResolveInput(address, pitch * (height - 1) + kPixelBytes * width, kept, isTiled ? pitch : 0);
    if (pixels.empty()) return {};
    using Rgb = PlaneLayout::Rgb;
    const std::vector<PlaneLayout>& planes = work.FindBlock(address)->planes;
    const Rgb rgb = planes.empty() ? Rgb::None : planes[0].rgb;
    if (rgb == Rgb::None) {
        work.Report(FaultKind::BadMessage, address, "an input that is neither NV12 nor RGB of eight bits");
        return {};
    }
    // 720x576 still gets BT.601, 1280x720 gets BT.709.
    const auto [red, blue] = width * height > kStandardPixels ? kBt709 : kBt601;
    const size_t bytes = hasTenBits ? 2 : 1, rowBytes = width * bytes;
    luma_.assign(rowBytes * height, {});
    chroma_.assign(rowBytes * (height / 2), {});
    // Writes the low byte first. White luma is 235, or with ten bits 940 << 6 = 60160.
    const auto put = [&](ByteList& plane, size_t sample, float value) {
        // Ten-bit samples are the upper bits of two bytes.
        const auto code = static_cast<uint32_t>(std::lround(hasTenBits ? 4 * value : value))
                          << (hasTenBits ? 6 : 0);
        for (size_t i = 0; i < bytes; ++i) plane[bytes * sample + i] = static_cast<std::byte>(code >> 8 * i);
    };
    for (size_t y = 0; y < height; ++y) {
        for (size_t x = 0; x < width; ++x) {
            // 0 is blue, 1 green and 2 red, whatever the order in memory.
            const auto color = [&](size_t i) {
                const size_t byte = kPixelBytes * x + (rgb == Rgb::RedFirst ? 2 - i : i);
                return std::to_integer<uint8_t>(pixels[y * pitch + byte]) / 255.0f;
            };
            const float luma = red * color(2) + (1 - red - blue) * color(1) + blue * color(0);
            put(luma_, y * width + x, 16 + 219 * luma);
            // Chroma is taken from the top left pixel of each 2x2 block, without averaging. An odd
            // last column or row has none, which keeps the writes within the plane.
            if (x % 2 != 0 || y % 2 != 0 || x + 1 >= width || y + 1 >= height) continue;
            const size_t pair = y / 2 * width + x;
            // The divisors scale the differences to 16..240: pure blue in BT.601 has luma 0.114,
            // so this is 128 + 112 = 240.
            put(chroma_, pair, 128 + 112 * (color(0) - luma) / (1 - blue));
            put(chroma_, pair + 1, 128 + 112 * (color(2) - luma) / (1 - red));
        }
    }
    return {luma_, chroma_, rowBytes, rowBytes};
}

}  // namespace sim
