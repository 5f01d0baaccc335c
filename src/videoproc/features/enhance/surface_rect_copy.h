#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Copies luma and chroma by a kernel. `NotSupported` for pictures of different sizes, and for rows that
/// aren't whole words.
Status CopyPlanesByKernel(VideoSurface& target, VideoSurface& source);

/// That way if it can be done, or else by a blit.
Status CopyPicture(VideoSurface& target, VideoSurface& source);

}  // namespace mmd
