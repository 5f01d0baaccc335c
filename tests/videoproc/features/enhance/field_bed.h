#pragma once

#include <array>
#include <cmath>

#include "videoproc/features/enhance/fields/field_window.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd {

/// Makes interlaced test videos of a static scene with fine texture, through which a bright square may move.
struct FieldBed : PictureBed {
    using PictureBed::PictureBed;

    static constexpr int kSpeed = 6;    // of the square, in pixels from field to field
    static constexpr int kSquare = 24;  // its width and height, in pixels

    /// The value of a pixel. `component` 0 is luma, 1 and 2 are chroma; `time` counts fields.
    static std::byte SceneAt(int component, int x, int y, int time, bool isMoving) {
        const int left = 20 + kSpeed * time;
        if (isMoving && x >= left && x < left + kSquare && y >= 24 && y < 24 + kSquare)
            return std::byte{component == 0 ? uint8_t{230} : uint8_t{90}};
        // Chroma changes slowly, luma in each line.
        const auto across = static_cast<float>(x), down = static_cast<float>(y);
        const float texture = component == 0 ? 20 * std::sin(across) + (y % 2 == 0 ? 8.0f : -8.0f) : 0;
        return std::byte(std::lround(110 + texture + 30 * std::sin(across / 30 + down / 17)));
    }

    /// An interlaced picture of the scene. `times` are those of its even and its odd lines, counted in
    /// fields; with two equal times, the picture is progressive.
    OwnedSurface Film(uint32_t width, uint32_t height, std::array<int, 2> times, bool isMoving,
                      SurfaceFormat format = SurfaceFormat::NV12) {
        OwnedSurface picture = Make(width, height, format);
        for (size_t plane = 0; plane < 2; ++plane)
            for (uint32_t y = 0; y < height >> plane; ++y)
                for (uint32_t x = 0; x < width; ++x) {
                    const int column = static_cast<int>(plane == 0 ? x : x / 2 * 2);
                    const int line = static_cast<int>(y << plane), time = times[y % 2];
                    Row(*picture, plane, y)[x] =
                        SceneAt(plane == 0 ? 0 : 1 + static_cast<int>(x % 2), column, line, time, isMoving);
                }
        return picture;
    }

    /// The fields around the even or the odd field of the second picture. In each picture, the field with the
    /// even lines, the top field, comes first.
    static FieldWindow Around(std::array<VideoSurface*, 3> pictures, bool isOdd) {
        FieldWindow window{.isOdd = isOdd};
        for (size_t i = 0; i < window.fields.size(); ++i) {
            const size_t field = i + (isOdd ? 1 : 0);
            if (VideoSurface* const picture = pictures[field / 2])
                window.fields[i] =
                    picture->GetPlane(field % 2 == 0 ? PlaneRole::TopField : PlaneRole::BottomField);
        }
        return window;
    }
};

}  // namespace mmd
