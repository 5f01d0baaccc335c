#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/compositor/layer.h"

namespace mmd {

/// What becomes the alpha of a picture: another picture's alpha, or the brightness of a grey one.
enum class AlphaSource : bool { Alpha, Grey };

/// Fills `area` of the target with the colours that `colors` has there, and with the alpha of `alpha`.
/// `colors` may be the target itself.
Status JoinAlpha(VideoSurface& target, VideoSurface& colors, VideoSurface& alpha, const PixelRect& area,
                 AlphaSource from = AlphaSource::Alpha);

}  // namespace mmd
