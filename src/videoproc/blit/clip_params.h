#pragma once

#include "gpu/surface_rect.h"

namespace mmd {

struct BlitParams;
class VideoSurface;

/// Cuts off what lies far outside of the area, and in proportion from the rectangle that belongs to it. What
/// is left shows the same there as the whole would: it has all that filters see, and begins and ends with
/// whole pixels on both sides wherever it can.
void ClipAround(SurfaceRect& rect, SurfaceRect& other, const SurfaceRect& area);

/// Cuts off what applications place beyond their surfaces. Rectangles that lie inside stay as they are, and
/// pictures keep what filters see around the target.
void ClipToSurfaces(BlitParams& params, const VideoSurface& target);

}  // namespace mmd
