#pragma once

#include <cstdint>

namespace mmd {

class VideoSurface;

/// Tells the kernel-mode driver the layout of a surface in memory, so that the display can show it on an
/// underlay. `state` is the surface's `UnderlayEventView::State`. Returns whether the driver knows the
/// layout; newer GPUs' drivers don't need to be told.
bool NotifySurfaceLayout(VideoSurface& surface, uint32_t state);

}  // namespace mmd
