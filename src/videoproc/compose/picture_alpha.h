#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/compositor/layer.h"

namespace mmd {

/// Where a picture's alpha is taken from: another one's alpha, or its brightness, if that is grey.
enum class AlphaSource : bool { Alpha, Grey };

/// Writes the colours of one picture, which may be the target, and the alpha of another one to the target.
/// All of them use the same area.
Status JoinAlpha(VideoSurface& target, VideoSurface& colors, VideoSurface& alpha, const PixelRect& area,
                 AlphaSource from = AlphaSource::Alpha);

}  // namespace mmd
