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

/// What the threads of a dispatch, each of which does some pixels, reach of a rectangle. A gap is a fault.
PixelRect ClipToReach(const Dispatch& dispatch, PixelRect to, uint32_t across, uint32_t down);

/// The taps of a filter in one direction: for each of some places between two texels so many weights. Without
/// weights the filter is linear between 32 places.
struct FilterTable {
    std::span<const float> weights{};
    uint32_t taps = 2;

    uint32_t Phases() const { return uint32_t(weights.size() / taps); }
};
FilterTable ReadFilterTable(const Buffer& buffer, uint32_t taps, uint32_t phases);

/// Where a row or column of pixels lies in its source.
struct FilterAxis {
    float start = 0;  ///< the edge of the first pixel, in texels
    float step = 1;   ///< texels for each pixel
    uint32_t count = 0;
};

/// What a filter makes of one or two components of a plane.
struct FilteredPlane {
    uint32_t width = 0;
    std::array<std::vector<float>, 2> components;

    const float* Row(size_t component, uint32_t y) const {
        return components[component].data() + size_t{width} * y;
    }
};

/// Filters a plane across and then down, all cores at work.
FilteredPlane FilterPlane(const Texture& source, uint32_t components, const FilterAxis& across,
                          const FilterTable& acrossTaps, const FilterAxis& down, const FilterTable& downTaps);

/// Stores the plane's rows from this element on.
void StorePlane(const FilteredPlane& plane, uint32_t components, const Texture& target, uint32_t left,
                uint32_t top);

}  // namespace sim
