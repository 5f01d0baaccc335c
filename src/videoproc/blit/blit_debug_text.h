#pragma once

#include "gpu/video_surface.h"
#include "videoproc/features/blit_params.h"

namespace mmd {

/// Writes into the target what the blit was, for developers who ask for it.
void ShowBlit(VideoSurface& target, const BlitParams& params);

}  // namespace mmd
