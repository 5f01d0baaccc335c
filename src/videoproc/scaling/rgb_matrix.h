#pragma once

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/common/csc_matrix.h"

namespace mmd {

/// Applies a matrix to RGB from 0 to 1. Both rectangles have the same size, and both pictures blue first.
Status ApplyRgbMatrix(VideoSurface& target, VideoSurface& picture, const SurfaceRect& to,
                      const SurfaceRect& from, const std::array<CscMatrix::Row, 3>& rows);

}  // namespace mmd
