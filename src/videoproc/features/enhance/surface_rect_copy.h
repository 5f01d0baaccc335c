#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Copies luma and chroma by a kernel. `NotSupported` if the GPU lacks it, the pictures differ in size, or
/// their rows aren't whole words of four bytes.
Status CopyPlanesByKernel(VideoSurface& target, VideoSurface& source);

/// Copies a picture by that kernel, or by a blit where it isn't supported.
Status CopyPicture(VideoSurface& target, VideoSurface& source);

}  // namespace mmd
