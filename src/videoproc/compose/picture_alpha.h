#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/compositor/layer.h"

namespace mmd {

/// What becomes the alpha of a picture: another picture's alpha, or the brightness of a grey one.
enum class AlphaSource : bool { Alpha, Grey };

/// Fills `area` of the target with the colours of `colors`, which may be the target, and alpha of `alpha`.
Status JoinAlpha(VideoSurface& target, VideoSurface& colors, VideoSurface& alpha, const PixelRect& area,
                 AlphaSource from = AlphaSource::Alpha);

}  // namespace mmd
