#pragma once

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {

/// Converts NV12, P010, YV12, YUY2 or UYVY to 32-bit RGB, and scales it.
Status ConvertToRgb(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                    const SurfaceRect& from, const BlitOptions& options = {});

/// Converts the same formats to AYUV, and scales them. Colours stay the same.
Status ConvertToAyuv(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                     const SurfaceRect& from, const BlitOptions& options = {});

/// Applies a matrix to RGB from 0 to 1. Both rectangles have the same size, and both pictures blue first.
Status ApplyRgbMatrix(VideoSurface& target, VideoSurface& picture, const SurfaceRect& to,
                      const SurfaceRect& from, const std::array<CscMatrix::Row, 3>& rows);

}  // namespace mmd
