#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/compose/layer.h"

namespace mmd {

/// Of a picture that tells another one's alpha: its own alpha, or how bright it is, if it is grey.
enum class AlphaSource : bool { Alpha, Grey };

/// Gives the target the colours of one picture, which may be itself, and the alpha of another one. All of
/// them lie in the same place.
Status JoinAlpha(VideoSurface& target, VideoSurface& colors, VideoSurface& alpha, const PixelRect& area,
                 AlphaSource from = AlphaSource::Alpha);

/// The light that a picture adds to a black one, in the same size. `part`: of all its alpha.
Status DrawOverBlack(VideoSurface& target, VideoSurface& picture, const SurfaceRect& to,
                     const SurfaceRect& from, float part = 1);
/// Gives the target the colours that add this light with the picture's alpha, and that alpha. All of them
/// have one size.
Status DivideByAlpha(VideoSurface& target, VideoSurface& light, VideoSurface& picture);

}  // namespace mmd
