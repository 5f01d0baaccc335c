#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Makes usual RGB of a picture whose black and white lie inside of its range. Both have ten bits, and their
/// colours in the same order.
Status ConvertBiasedRgb(VideoSurface& target, VideoSurface& picture);

}  // namespace mmd
