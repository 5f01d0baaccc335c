#pragma once

#include "gpu/video_surface.h"
#include "videoproc/features/blit_params.h"

namespace mmd {

/// Writes a blit's pictures and colours onto the target as debug text, if developers have switched that on.
void ShowBlit(VideoSurface& target, const BlitParams& params);

}  // namespace mmd
