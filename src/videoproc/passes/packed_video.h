#pragma once

#include <cstdint>

#include "gpu/hw_surface.h"
#include "gpu/surface_rect.h"
#include "services/status.h"

namespace mmd {

// Of pictures whose pixels lie in pairs, luma beside the chroma that both share.

/// Between UYVY and YUY2. Rectangles hold whole pairs of pixels.
Status ExchangeBytes(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                     const SurfaceRect& from);

enum class PairedPixel : uint8_t { First, Second };
/// Copies a column of packed pairs, but with the luma of one pixel for both.
Status RepeatLuma(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, PairedPixel luma);

enum class FrameLines : uint32_t { All, Even, Odd };
/// From YUY2 or, on GPUs that draw, UYVY. Luma and chroma may go to different surfaces. GPUs that draw are
/// given the lines of a field alone.
Status ConvertPackedToNv12(const HwSurface& luma, const HwSurface& chroma, const HwSurface& source,
                           const SurfaceRect& to, const SurfaceRect& from, FrameLines lines = FrameLines::All,
                           uint32_t rotation = 0);

}  // namespace mmd
