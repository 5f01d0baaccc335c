#pragma once

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/common/csc_matrix.h"

namespace mmd {

/// Makes a picture of another one in the same size, whose red, green and blue are mixed of those that it had,
/// from 0 to 1. Blue comes first in both.
Status MixColors(VideoSurface& target, VideoSurface& picture, const SurfaceRect& to, const SurfaceRect& from,
                 const std::array<CscMatrix::Row, 3>& rows);

}  // namespace mmd
