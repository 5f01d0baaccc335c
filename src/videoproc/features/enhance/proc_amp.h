#pragma once

#include "capability/control_panel.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

// Applies a player's ProcAmp controls to YUV: brightness, contrast, hue and saturation.

/// Copies or scales a picture with adjusted colours. Both have the same format: two planes, or packed pixels.
Status AdjustColors(VideoSurface& target, VideoSurface& source, const SurfaceRect& to,
                    const SurfaceRect& from, const ColorControls& colors);

// The same for a single plane. Rectangles count its elements.

Status AdjustLuma(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, const ColorControls& colors);
Status AdjustChroma(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                    const SurfaceRect& from, const ColorControls& colors);
Status AdjustPackedPixels(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                          const SurfaceRect& from, const ColorControls& colors);

}  // namespace mmd
