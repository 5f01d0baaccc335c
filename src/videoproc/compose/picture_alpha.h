#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/compositor/layer.h"

namespace mmd {

/// Of a picture that tells another one's alpha: its own alpha, or how bright it is, if it is grey.
enum class AlphaSource : bool { Alpha, Grey };

/// Gives the target the colours of one picture, which may be itself, and the alpha of another one. All of
/// them lie in the same place.
Status JoinAlpha(VideoSurface& target, VideoSurface& colors, VideoSurface& alpha, const PixelRect& area,
                 AlphaSource from = AlphaSource::Alpha);

}  // namespace mmd
