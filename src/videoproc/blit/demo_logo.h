#pragma once

#include <vector>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// What lies over the halves of a demonstration: a line between them, and a sign in the corner of the better
/// one.
class DemoLogo {
public:
    explicit DemoLogo(GpuDevice& device) : device_(device) {}

    Status Draw(VideoSurface& target, const SurfaceRect& area);

private:
    /// In a form that the target takes; null if there is none.
    VideoSurface* FindFor(const VideoSurface& target);

    GpuDevice& device_;
    std::vector<OwnedSurface> logos_;  ///< each in another form: windows may take turns
    bool isMissing_ = false;
};

}  // namespace mmd
