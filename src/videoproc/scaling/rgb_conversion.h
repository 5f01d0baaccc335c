#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {

/// Converts any YUV format to 32-bit RGB.
Status ConvertToRgb(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                    const SurfaceRect& from, const BlitOptions& options = {});

/// Converts any YUV format to AYUV, with the same colours.
Status ConvertToAyuv(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                     const SurfaceRect& from, const BlitOptions& options = {});

}  // namespace mmd
