#pragma once

#include "gpu/surface_rect.h"

namespace mmd {

struct BlitParams;
class VideoSurface;

/// Clips `rect` to the surroundings of the area, and crops `other` in proportion: one is where a picture is
/// drawn, and the other its source. The area then shows the same pixels as without clipping: there is a
/// margin for filters, and if possible, both rectangles keep edges at whole chroma samples.
void ClipAround(SurfaceRect& rect, SurfaceRect& other, const SurfaceRect& area);

/// Clips all rectangles of a blit to their surfaces, as applications may place them beyond. Pictures keep a
/// margin around the target for filters.
void ClipToSurfaces(BlitParams& params, const VideoSurface& target);

}  // namespace mmd
