#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "simulator/gpu/engines/decode_target.h"
#include "simulator/host/surface_layout.h"

namespace sim {

/// A picture as a player shows it: without the rows and columns that only fill up the last blocks.
struct Frame {
    uint32_t width = 0, height = 0;
    std::array<std::vector<uint16_t>, 3> planes;  // 4:2:0 unless said otherwise

    bool operator==(const Frame&) const = default;
};

/// The part of a surface that a player shows, from an even row and column on. Packed surfaces give planes
/// with half the columns for chroma.
Frame ReadFrame(const SurfaceView& surface, uint32_t width, uint32_t height, uint32_t left = 0,
                uint32_t top = 0);
/// All that a decoder hands out.
Frame ReadFrame(const PlanarPicture& picture);

/// Writes a picture into a surface of the format NV12 or P010.
void DrawFrame(const SurfaceView& surface, const Frame& frame);

}  // namespace sim
