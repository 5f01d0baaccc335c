#pragma once

#include <cstdint>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Smooths what a search for motion has found in the blocks of a picture: single vectors that fit none of
/// their neighbours go.
class PostWarpFilter {
public:
    explicit PostWarpFilter(GpuDevice& device) : device_(device) {}

    /// `vectors` has 32 bytes for each block, row by row.
    Status Run(VideoSurface& vectors, uint32_t across, uint32_t down);

private:
    GpuDevice& device_;
    OwnedSurface scratch_;
};

}  // namespace mmd
