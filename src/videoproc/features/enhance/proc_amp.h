#pragma once

#include "capability/control_panel.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Copies a picture in YUV with its colours adjusted, unscaled. Both surfaces have the same format: two
/// planes, or packed pixels.
Status AdjustColors(VideoSurface& target, VideoSurface& source, const SurfaceRect& to,
                    const SurfaceRect& from, const ColorControls& colors);

// The parts of it, for one plane. Rectangles count its elements.
Status AdjustLuma(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, const ColorControls& colors);
Status AdjustChroma(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                    const SurfaceRect& from, const ColorControls& colors);
Status AdjustPackedPixels(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                          const SurfaceRect& from, const ColorControls& colors);

}  // namespace mmd
