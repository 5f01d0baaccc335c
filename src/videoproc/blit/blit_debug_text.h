#pragma once

#include "gpu/video_surface.h"
#include "videoproc/features/blit_params.h"

namespace mmd {

/// Writes onto the target which pictures, formats and colours the blit had, if a developer has switched that
/// on.
void ShowBlit(VideoSurface& target, const BlitParams& params);

}  // namespace mmd
