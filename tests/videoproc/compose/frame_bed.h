#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "videoproc/scaling/picture_bed.h"

namespace mmd {

using Color = std::array<int, 3>;  // blue first

inline constexpr Color kRed{0, 0, 255}, kBlue{255, 0, 0}, kWhite{255, 255, 255}, kBlack{};

/// A device that makes pictures of a single colour, and a target for composed frames. It owns all of these.
struct FrameBed : PictureBed {
    using PictureBed::PictureBed;

    static constexpr uint32_t kWidth = 64, kHeight = 48;

    VideoSurface& Keep(OwnedSurface surface) { return *surfaces.emplace_back(std::move(surface)); }
    /// Makes graphics of this colour and alpha.
    VideoSurface& Plane(const Color& color, int alpha = 255, SurfaceFormat format = SurfaceFormat::ARGB8888) {
        VideoSurface& plane = Keep(Make(16, 16, format));
        for (uint32_t y = 0; y < 16; ++y)
            for (uint32_t x = 0; x < 64; ++x)
                Row(plane, 0, y)[x] = std::byte(x % 4 == 3 ? alpha : color[x % 4]);
        return plane;
    }
    /// A grey picture with this luma.
    VideoSurface& Video(int luma, SurfaceFormat format = SurfaceFormat::NV12) {
        VideoSurface& video = Keep(Make(32, 32, format));
        const bool isPacked = format == SurfaceFormat::YUY2;
        for (size_t plane = 0; plane < (isPacked ? 1 : 2); ++plane)
            for (uint32_t y = 0; y < 32 / (plane + 1); ++y) {
                const auto row = Row(video, plane, y);
                for (size_t x = 0; x < row.size(); ++x)
                    row[x] = std::byte(plane == 0 && (!isPacked || x % 2 == 0) ? luma : 128);
            }
        return video;
    }
    VideoSurface& Target() { return Keep(Make(kWidth, kHeight, SurfaceFormat::ARGB8888)); }

    Color PixelAt(const VideoSurface& target, uint32_t x, uint32_t y) {
        return {At(target, 0, 4 * x, y), At(target, 0, 4 * x + 1, y), At(target, 0, 4 * x + 2, y)};
    }

    std::vector<OwnedSurface> surfaces;
};

}  // namespace mmd
