#pragma once

namespace mmd {

struct BltParams;
class VideoSurface;

/// Cuts off what applications place beyond their surfaces. Rectangles that lie inside stay as they are.
void ClipToSurfaces(BltParams& params, const VideoSurface& target);

}  // namespace mmd
