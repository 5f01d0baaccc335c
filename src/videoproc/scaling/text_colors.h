#pragma once

#include <span>

#include "gpu/hw_surface.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/compose/layer.h"

namespace mmd {

/// Puts the colours of a text over the chroma of a video with two planes. Four pixels share it, each with its
/// own part, and also those beside them where it doesn't lie in their middle. Only GPUs that draw scale the
/// text. `seen`: the places where it shows anything.
Status BlendColors(VideoSurface& video, const HwSurface& text, const SurfaceRect& from, const SurfaceRect& to,
                   std::span<const PixelRect> seen);

}  // namespace mmd
