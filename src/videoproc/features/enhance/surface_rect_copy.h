#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Copies luma and chroma by a kernel. `NotSupported` without it, for other sizes, or rows of partial dwords.
Status CopyPlanesByKernel(VideoSurface& target, VideoSurface& source);

/// Copies a picture by that kernel, or by a blit where it isn't supported.
Status CopyPicture(VideoSurface& target, VideoSurface& source);

}  // namespace mmd
