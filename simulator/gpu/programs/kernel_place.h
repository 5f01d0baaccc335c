#pragma once

#include <array>
#include <cstdint>

#include "simulator/gpu/shading/span.h"
#include "simulator/gpu/shading/texture.h"

namespace sim {

/// Texture coordinates for the pixels of a kernel's target. They are normalised: the whole picture is 1 x 1.
/// `sine` and `cosine` rotate by quarter turns.
struct KernelPlace {
    std::array<float, 2> start{};
    std::array<float, 2> step{};
    int32_t sine = 0;
    int32_t cosine = 1;

    /// Moves the start to the centre of the area that a pixel covers. Kernels pass it in whole steps from the
    /// centre of the first texel, also if a rotated picture starts at its other end.
    void Centre(const Texture& picture) {
        const std::array size{float(picture.Width()), float(picture.Height())};
        for (size_t i = 0; i < 2; ++i) start[i] += (step[i] - 1 / size[i]) / 2;
    }
    void Find(const Span& span, Coordinates& at) const {
        for (uint32_t i = 0; i < span.count; ++i) {
            const float x = float(span.x + i), y = float(span.y);
            at.x[i] = start[0] + (float(cosine) * x - float(sine) * y) * step[0];
            at.y[i] = start[1] + (float(sine) * x + float(cosine) * y) * step[1];
        }
    }
};

/// The span at its position in the target.
inline Span MoveTo(const Span& span, int32_t left, int32_t top) {
    return span.MovedBy(uint32_t(left), uint32_t(top));
}

}  // namespace sim
