#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {

/// From any YUV format to 32-bit RGB.
Status ConvertToRgb(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                    const SurfaceRect& from, const BlitOptions& options = {});

/// The same colours as one element for each pixel.
Status ConvertToAyuv(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                     const SurfaceRect& from, const BlitOptions& options = {});

}  // namespace mmd
