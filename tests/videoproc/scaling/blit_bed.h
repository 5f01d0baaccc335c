#pragma once

#include <array>

#include "videoproc/scaling/picture_bed.h"

namespace mmd {

/// A device that makes pictures of a single colour in any YUV format, and reads some bytes of the results.
struct BlitBed : PictureBed {
    static constexpr uint32_t kWidth = 64, kHeight = 32;

    explicit BlitBed(const sim::Chip& chip) : PictureBed(chip) {}

    /// Every pixel has this colour: Y, U and V.
    OwnedSurface MakePlain(SurfaceFormat format, const std::array<int, 3>& yuv, uint32_t width = kWidth,
                           uint32_t height = kHeight) {
        using enum SurfaceFormat;
        const auto& [y, u, v] = yuv;
        OwnedSurface surface = Make(width, height, format);
        const auto fill = [&](size_t plane, uint32_t rows, std::array<int, 4> bytes) {
            for (uint32_t row = 0; row < rows; ++row) {
                const auto data = Row(*surface, plane, row);
                for (size_t i = 0; i < data.size(); ++i) data[i] = std::byte(bytes[i % 4]);
            }
        };
        // The bytes of each row repeat after four.
        fill(0, height,
             format == YUY2   ? std::array{y, u, y, v}
             : format == UYVY ? std::array{u, y, v, y}
                              : std::array{y, y, y, y});
        if (format == NV12) fill(1, height / 2, {u, v, u, v});
        if (format == YV12) fill(1, height / 2, {v, v, v, v});
        if (format == YV12) fill(2, height / 2, {u, u, u, u});
        return surface;
    }
    /// Four bytes from the middle row of a picture's plane, from the 16th byte on.
    std::array<int, 4> MiddleOf(const VideoSurface& surface, size_t plane = 0) {
        const uint32_t row = surface.GetHeight() / (plane == 0 ? 2 : 4);
        std::array<int, 4> bytes{};
        for (uint32_t i = 0; i < 4; ++i) bytes[i] = At(surface, plane, 16 + i, row);
        return bytes;
    }
};

}  // namespace mmd
