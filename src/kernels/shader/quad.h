#pragma once

#include <array>
#include <cstdint>

#include "gpu/gpu_block_list.h"
#include "gpu/surface_rect.h"

namespace mmd {

/// A rectangle of a target, and what of a texture it shows.
struct QuadPlace {
    SurfaceRect position{};  ///< cut down to whole pixels
    SurfaceRect texture{};
    uint32_t textureWidth = 1;  ///< coordinates of the texture count in units of its size
    uint32_t textureHeight = 1;
    uint32_t rotation = 0;  ///< clockwise: 0, 90, 180 or 270 degrees; others show the texture's first texel
};

/// The vertex constants of a quad: one corner each, {x, y, u, v}, from the top left one clockwise.
std::array<ConstantRegister, 4> QuadVertices(const QuadPlace& place, uint32_t firstVertex = 0);

}  // namespace mmd
