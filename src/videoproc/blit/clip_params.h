#pragma once

namespace mmd {

struct BlitParams;
class VideoSurface;

/// Cuts off what applications place beyond their surfaces. Rectangles that lie inside stay as they are.
void ClipToSurfaces(BlitParams& params, const VideoSurface& target);

}  // namespace mmd
