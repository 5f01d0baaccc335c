#pragma once

#include <cmath>
#include <cstddef>
#include <cstdint>
#include <gtest/gtest.h>
#include <vector>

#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {

constexpr uint32_t kFirstKernelOnlyFamily = 143;  ///< GPUs from this family on run no shaders, only kernels

/// A device with test pictures of smooth waves, whose exact values between pixels are known, so that scaled
/// pictures can be checked. Luma, U and V have different waves.
struct PictureBed : SurfaceBed {
    explicit PictureBed(const sim::HostDescription& description = {}) : SurfaceBed(description) {}
    explicit PictureBed(const sim::Chip& chip) : PictureBed(sim::HostDescription{.chip = chip}) {}

    /// The value of the waves at a point. `component` 0 is luma, 1 and 2 are chroma. Coordinates are in luma
    /// pixels.
    static float WaveAt(int component, float x, float y) {
        const auto shift = static_cast<float>(component);
        return 126 + 50 * std::sin(x / 5 + shift) + 45 * std::sin(y / 7 + x / 23 + 2 * shift);
    }
    /// The wave's value as an 8-bit sample.
    static std::byte Sample(int component, float x, float y) {
        return std::byte(std::lround(WaveAt(component, x, y)));
    }
    OwnedSurface MakeNv12(uint32_t width, uint32_t height) {
        OwnedSurface picture = Make(width, height, SurfaceFormat::NV12);
        for (uint32_t y = 0; y < height; ++y)
            for (uint32_t x = 0; x < width; ++x) {
                const auto left = static_cast<float>(x), top = static_cast<float>(y);
                Row(*picture, 0, y)[x] = Sample(0, left, top);
                // Four pixels share U and V, which are sampled where the four meet.
                if (y % 2 == 0 && y / 2 < height / 2)
                    Row(*picture, 1, y / 2)[x] =
                        Sample(x % 2 == 0 ? 1 : 2, left - static_cast<float>(x % 2) + 0.5f, top + 0.5f);
            }
        return picture;
    }
    /// All visible bytes of a plane, after the GPU has run the recorded commands.
    std::vector<std::byte> BytesOf(const VideoSurface& picture, size_t plane) {
        device.MainWriter()->SubmitCommitted();
        std::vector<std::byte> bytes;
        for (uint32_t y = 0; y < picture.GetHeight() >> plane; ++y) {
            const auto row = Row(picture, plane, y).first(picture.GetWidth());
            bytes.insert(bytes.end(), row.begin(), row.end());
        }
        return bytes;
    }
    /// PSNR of the second picture against the first one, in dB; 99 if they are equal. The second one may be
    /// wider.
    float Psnr(const VideoSurface& a, const VideoSurface& b, size_t plane = 0) {
        device.MainWriter()->SubmitCommitted();
        const uint32_t width = a.GetWidth(), height = a.GetHeight() >> plane;
        double sum = 0;
        for (uint32_t y = 0; y < height; ++y) {
            const auto first = Row(a, plane, y), second = Row(b, plane, y);
            for (uint32_t x = 0; x < width; ++x) {
                const int error = std::to_integer<int>(first[x]) - std::to_integer<int>(second[x]);
                sum += error * error;
            }
        }
        return sum == 0 ? 99 : static_cast<float>(10 * std::log10(255.0 * 255 * width * height / sum));
    }

    /// PSNR of an NV12 picture against the waves, in dB, without its edges. `from` is the source rectangle:
    /// the part of the waves that was scaled to the whole picture. A shift by half a pixel costs many dB.
    float Quality(const VideoSurface& picture, const SurfaceRect& from, size_t plane = 0) {
        device.MainWriter()->SubmitCommitted();
        const uint32_t width = picture.GetWidth(), height = picture.GetHeight() / (plane == 0 ? 1 : 2);
        const float stepX = (from.right - from.left) / static_cast<float>(width);
        const float stepY = (from.bottom - from.top) / static_cast<float>(picture.GetHeight());
        constexpr uint32_t kEdge = 8;  // where filters lack samples
        double sum = 0;
        uint32_t count = 0;
        for (uint32_t y = kEdge; y < height - kEdge; ++y)
            for (uint32_t x = kEdge; x < width - kEdge; ++x, ++count) {
                // Find the point of the waves that this sample has to show. The centre of a pixel is half a
                // pixel from its edge, that of a chroma sample a whole one.
                const uint32_t column = plane == 0 ? x : x / 2 * 2;
                const float middle = plane == 0 ? 0.5f : 1;
                const float left = from.left + (static_cast<float>(column) + middle) * stepX - 0.5f;
                const float line = static_cast<float>(plane == 0 ? y : 2 * y) + middle;
                const float wanted = WaveAt(plane == 0 ? 0 : 1 + static_cast<int>(x % 2), left,
                                            from.top + line * stepY - 0.5f);
                const float error =
                    static_cast<float>(std::to_integer<int>(Row(picture, plane, y)[x])) - wanted;
                sum += double{error} * error;
            }
        return static_cast<float>(10 * std::log10(255.0 * 255 * count / sum));
    }
};

}  // namespace mmd
