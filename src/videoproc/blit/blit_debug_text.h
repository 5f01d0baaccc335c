#pragma once

#include "gpu/video_surface.h"
#include "videoproc/features/blit_params.h"

namespace mmd {

/// If a developer has switched that on, writes onto the target which pictures and colours a blit had.
void ShowBlit(VideoSurface& target, const BlitParams& params);

}  // namespace mmd
