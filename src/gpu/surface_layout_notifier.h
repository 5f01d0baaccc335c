#pragma once

#include <cstdint>

namespace mmd {

class VideoSurface;

/// Tells the kernel-mode driver how a surface lies in memory when the display is to read it. `state` is the
/// surface's underlay state. True also on newer GPUs, whose drivers needn't know.
bool NotifySurfaceLayout(VideoSurface& surface, uint32_t state);

}  // namespace mmd
