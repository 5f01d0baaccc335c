#pragma once

#include <vector>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Draws over a picture whose halves a demo mode compares: a line between them, and a logo in the corner of
/// the right one, which has the features.
class DemoLogo {
public:
    explicit DemoLogo(GpuDevice& device) : device_(device) {}

    /// `area`: both halves together.
    Status Draw(VideoSurface& target, const SurfaceRect& area);

private:
    /// Returns the logo in a format that can be drawn onto the target; null if there is none.
    VideoSurface* FindFor(const VideoSurface& target);

    GpuDevice& device_;
    std::vector<OwnedSurface> logos_;  ///< one for each format, as windows of several formats may take turns
    bool isMissing_ = false;           ///< there is no file that can be read, so don't try again
};

}  // namespace mmd
