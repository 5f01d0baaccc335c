#pragma once

#include <vector>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"

namespace mmd {

/// Marks a picture whose halves a demo mode compares: draws a line between them, and a logo in the top right
/// corner, as features only work on the right half.
class DemoLogo {
public:
    explicit DemoLogo(GpuDevice& device) : device_(device) {}

    /// `area`: both halves together.
    Status Draw(VideoSurface& target, const SurfaceRect& area);

private:
    VideoSurface* FindFor(const VideoSurface& target);

    GpuDevice& device_;
    std::vector<OwnedSurface> logos_;  ///< one for each format, as windows of several formats may take turns
    bool isMissing_ = false;           ///< reading the logo's file has failed, so don't try again
};

}  // namespace mmd
