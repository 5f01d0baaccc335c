#pragma once

#include <cstdint>

#include "gpu/hw_surface.h"
#include "gpu/surface_rect.h"
#include "services/status.h"

namespace mmd {

// Copies and converts packed 4:2:2 video, whose elements hold two pixels: the luma of each, and the chroma
// that both share. All rectangles are in pixels.

/// Converts UYVY to YUY2 or back, unscaled. The rectangles have to contain whole pairs of pixels.
Status ExchangeBytes(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                     const SurfaceRect& from);

enum class PairedPixel : uint8_t { First, Second };
/// Copies a column of pixel pairs with one pixel's luma for both, so that filters don't mix in the other.
Status RepeatLuma(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, PairedPixel luma);

enum class FrameLines : uint32_t { All, Even, Odd };
/// Converts YUY2 to the two planes of NV12 or P010, which may belong to different surfaces. GPUs that draw
/// can also convert UYVY, and rotate; others return `NotSupported` for UYVY. `lines`: which field of a frame
/// `source` is, as the chroma of a field lies elsewhere. `rotation` is clockwise, in degrees.
Status ConvertPackedToNv12(const HwSurface& luma, const HwSurface& chroma, const HwSurface& source,
                           const SurfaceRect& to, const SurfaceRect& from, FrameLines lines = FrameLines::All,
                           uint32_t rotation = 0);

}  // namespace mmd
