#pragma once

#include <array>
#include <cstdint>

#include "gpu/gpu_block_list.h"
#include "gpu/surface_rect.h"

namespace mmd {

/// A rectangle of a target, and the part of a texture that is drawn there.
struct QuadPlace {
    SurfaceRect position{};  ///< rounded down to whole pixels
    SurfaceRect texture{};
    uint32_t textureWidth = 1;  ///< the texture's size, in the unit of `texture`
    uint32_t textureHeight = 1;
    uint32_t rotation = 0;  ///< clockwise: 0, 90, 180 or 270 degrees; others draw the first texel only
};

/// The vertex constants from `firstVertex` on: a corner each, {x, y, u, v}, clockwise from the top left one.
std::array<ConstantRegister, 4> QuadVertices(const QuadPlace& place, uint32_t firstVertex = 0);

}  // namespace mmd
