#pragma once

#include <array>
#include <cmath>

#include "videoproc/features/enhance/field_bed.h"
#include "videoproc/features/film_noise.h"

namespace mmd {

/// Film of 24 pictures a second as fields: each picture lasts for three of them, then for two.
inline int FilmPictureOf(int field) { return field / 5 * 2 + (field % 5 >= 3 ? 1 : 0); }

struct FilmBed : FieldBed {
    using FieldBed::FieldBed;

    /// The camera pans over stripes.
    OwnedSurface Pan(std::array<int, 2> times) {
        OwnedSurface picture = Make(kWidth, kHeight, SurfaceFormat::NV12);
        for (size_t plane = 0; plane < 2; ++plane)
            for (uint32_t y = 0; y < kHeight >> plane; ++y) {
                const std::span row = Row(*picture, plane, y);
                for (uint32_t x = 0; x < kWidth; ++x) {
                    const auto time = static_cast<float>(times[y % 2]);
                    const float place = static_cast<float>(x) + speed * time + sway * std::sin(1.3f * time);
                    const float line = static_cast<float>(y) + lift * std::sin(0.9f * time);
                    const float fine = FilmNoise(place / 1.5f, line / 1.5f) - 0.5f;
                    const float wide = std::sin(place / 6 + line / 40);
                    row[x] = std::byte(std::lround(120 + (stripes - grain / 2) * wide + grain * fine));
                }
            }
        return picture;
    }
    /// Two fields that follow each other.
    OwnedSurface Pair(int index) { return Pan({FilmPictureOf(2 * index), FilmPictureOf(2 * index + 1)}); }

    static constexpr uint32_t kWidth = 512, kHeight = 96;
    float grain = 0;  ///< as sand and grass have it
    float stripes = 80;
    float speed = 7;  ///< pixels from one time to the next
    float sway = 0;   ///< pixels to either side, as a hand moves a camera
    float lift = 0;   ///< and up and down
};

}  // namespace mmd
