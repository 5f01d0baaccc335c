#pragma once

#include "gpu/video_surface.h"
#include "videoproc/blit/blt_params.h"

namespace mmd {

/// Writes into the target what the blit was, for developers who ask for it.
void ShowBlit(VideoSurface& target, const BltParams& params);

}  // namespace mmd
