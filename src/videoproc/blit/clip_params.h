#pragma once

#include "gpu/surface_rect.h"

namespace mmd {

struct BlitParams;
class VideoSurface;

/// Clips `rect` to `area` with a margin around it, and crops `other` in proportion. One is a picture's
/// destination, the other its source. Thanks to the margin, which filters read, the area shows the same
/// pixels as without clipping. If possible, the new edges of both rectangles lie between chroma samples.
void ClipAround(SurfaceRect& rect, SurfaceRect& other, const SurfaceRect& area);

/// Clips all rectangles of a blit to their surfaces, as applications may place them beyond. Pictures keep a
/// margin around the target for filters.
void ClipToSurfaces(BlitParams& params, const VideoSurface& target);

}  // namespace mmd
