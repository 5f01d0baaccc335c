#pragma once

#include <array>
#include <cmath>

#include "videoproc/features/enhance/field_bed.h"
#include "videoproc/features/film_noise.h"

namespace mmd {

/// The index of the film picture that a field shows after 3:2 pulldown of a 24 fps film. Pictures last three
/// and two fields by turns, so ten fields show four pictures.
inline int FilmPictureOf(int field) { return field / 5 * 2 + (field % 5 >= 3 ? 1 : 0); }

/// Makes interlaced test videos of 24 fps films with 3:2 pulldown.
struct FilmBed : FieldBed {
    using FieldBed::FieldBed;

    /// An interlaced picture of a pan over stripes. `times` are those of its two fields, counted in film
    /// pictures; with two equal times, the picture is progressive.
    OwnedSurface Pan(std::array<int, 2> times) {
        OwnedSurface picture = Make(kWidth, kHeight, SurfaceFormat::NV12);
        for (size_t plane = 0; plane < 2; ++plane)
            for (uint32_t y = 0; y < kHeight >> plane; ++y) {
                const std::span row = Row(*picture, plane, y);
                for (uint32_t x = 0; x < kWidth; ++x) {
                    const auto time = static_cast<float>(times[y % 2]);
                    const float place = static_cast<float>(x) + speed * time;
                    const auto line = static_cast<float>(y);
                    const float fine = FilmNoise(place / 1.5f, line / 1.5f) - 0.5f;
                    const float wide = std::sin(place / 6 + line / 40);
                    row[x] = std::byte(std::lround(120 + (80 - grain / 2) * wide + grain * fine));
                }
            }
        return picture;
    }
    /// The interlaced picture with this index, which has two successive fields of the film.
    OwnedSurface Pair(int index) { return Pan({FilmPictureOf(2 * index), FilmPictureOf(2 * index + 1)}); }

    static constexpr uint32_t kWidth = 512, kHeight = 96;
    float grain = 0;  ///< strength of fine texture, such as sand or grass
    float speed = 7;  ///< in pixels from one time to the next
};

}  // namespace mmd
