#pragma once

#include "simulator/player/clip_file.h"
#include "simulator/player/plain_decode.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd {

/// A picture with the detail of real videos, padded to whole macroblocks as by a decoder.
inline const sim::Frame& GetVideoPicture() {
    static const sim::Frame frame = [] {
        constexpr uint32_t kMacroblock = 16;
        sim::Frame film = sim::DecodeH264(sim::LoadClip("h264_main.h264")).front();
        // Each step repeats the last line: two lines of luma, and one in each chroma plane.
        for (; film.height % kMacroblock != 0; film.height += 2)
            for (size_t i = 0; i < film.planes.size(); ++i) {
                std::vector<uint16_t>& plane = film.planes[i];
                const std::vector<uint16_t> line(plane.end() - film.width / (i == 0 ? 1 : 2), plane.end());
                for (int repeat = 0; repeat < (i == 0 ? 2 : 1); ++repeat)
                    plane.insert(plane.end(), line.begin(), line.end());
            }
        return film;
    }();
    return frame;
}

/// A device with this picture in an NV12 surface.
struct VideoPictureBed : PictureBed {
    explicit VideoPictureBed(const sim::Chip& chip) : PictureBed(chip), picture(Load()) {}

    const OwnedSurface picture;

private:
    OwnedSurface Load() {
        const sim::Frame& frame = GetVideoPicture();
        OwnedSurface surface = Make(frame.width, frame.height, SurfaceFormat::NV12);
        for (uint32_t y = 0; y < frame.height; ++y) {
            const uint16_t* const luma = &frame.planes[0][size_t{y} * frame.width];
            const std::span<std::byte> row = Row(*surface, 0, y);
            for (uint32_t x = 0; x < frame.width; ++x) row[x] = std::byte(luma[x]);
        }
        for (uint32_t y = 0; y < frame.height / 2; ++y) {
            // The decoded frame has U and V in planes of their own. In NV12, they alternate in one plane.
            const size_t first = size_t{y} * (frame.width / 2);
            const std::span<std::byte> row = Row(*surface, 1, y);
            for (uint32_t x = 0; x < frame.width; ++x)
                row[x] = std::byte(frame.planes[1 + x % 2][first + x / 2]);
        }
        return surface;
    }
};

}  // namespace mmd
