#pragma once

#include <array>
#include <cstdint>

#include "simulator/gpu/shading/span.h"
#include "simulator/gpu/shading/texture.h"

namespace sim {

/// Where a picture's texels lie for the pixels of the target. The whole picture counts 1 by 1.
struct KernelPlace {
    std::array<float, 2> start{};
    std::array<float, 2> step{};
    int32_t sine = 0;
    int32_t cosine = 1;

    /// The start counts whole steps from the middle of the first texel, also where a turned picture begins at
    /// its far end; a pixel that covers several texels lies in their middle.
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

/// The target's pixels for a span; those left of the target or above it don't exist.
inline Span MoveTo(const Span& span, int32_t left, int32_t top) {
    return span.MovedBy(uint32_t(left), uint32_t(top));
}

}  // namespace sim
