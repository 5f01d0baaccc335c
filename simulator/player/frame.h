#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "simulator/gpu/engines/decode_target.h"
#include "simulator/host/surface_layout.h"

namespace sim {

/// A picture as a player shows it, without padding.
struct Frame {
    uint32_t width = 0, height = 0;
    std::array<std::vector<uint16_t>, 3> planes;  // 4:2:0 unless said otherwise

    bool operator==(const Frame&) const = default;
};

/// Reads a region of a surface, which starts at an even row and column. Packed 4:2:2 surfaces result in
/// chroma planes of full height.
Frame ReadFrame(const SurfaceView& surface, uint32_t width, uint32_t height, uint32_t left = 0,
                uint32_t top = 0);
/// Copies everything that a decoder has returned.
Frame ReadFrame(const PlanarPicture& picture);

/// Writes a picture into an NV12 or P010 surface.
void DrawFrame(const SurfaceView& surface, const Frame& frame);

}  // namespace sim
