#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "simulator/gpu/shading/texture.h"
#include "simulator/gpu/views/buffer.h"

namespace sim {

struct Dispatch;

struct PixelRect {
    int32_t left = 0;
    int32_t top = 0;
    int32_t width = 0;
    int32_t height = 0;
};

/// Clips `to` to the pixels that the threads of the dispatch cover, if each does `across` x `down` of them.
/// It is a fault if they don't cover all.
PixelRect ClipToReach(const Dispatch& dispatch, PixelRect to, uint32_t across, uint32_t down);

/// The weights of a filter in one direction: `taps` for each phase, that is, for each of some positions
/// between two texels. Without weights, the filter is linear with 32 phases.
struct FilterTable {
    std::span<const float> weights{};
    uint32_t taps = 2;

    uint32_t Phases() const { return uint32_t(weights.size() / taps); }
};
FilterTable ReadFilterTable(const Buffer& buffer, uint32_t taps, uint32_t phases);

/// Position of a row or column of pixels in the source.
struct FilterAxis {
    float start = 0;  ///< edge of the first pixel, in texels
    float step = 1;   ///< distance of two pixels, in texels
    uint32_t count = 0;
};

/// The result of a filter: one or two components of a plane.
struct FilteredPlane {
    uint32_t width = 0;
    std::array<std::vector<float>, 2> components;

    const float* Row(size_t component, uint32_t y) const {
        return components[component].data() + size_t{width} * y;
    }
};

/// Filters a plane horizontally, then vertically, on several cores.
FilteredPlane FilterPlane(const Texture& source, uint32_t components, const FilterAxis& across,
                          const FilterTable& acrossTaps, const FilterAxis& down, const FilterTable& downTaps);

/// Writes the plane into `target`, from element (`left`, `top`) on.
void StorePlane(const FilteredPlane& plane, uint32_t components, const Texture& target, uint32_t left,
                uint32_t top);

}  // namespace sim
