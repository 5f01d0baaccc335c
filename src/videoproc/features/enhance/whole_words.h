#pragma once

#include <optional>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

// Programs that sharpen or denoise read whole words of four pixels, and neighbours of each pixel. These
// functions put copies of the picture's edge where they would read pixels that aren't part of it.

/// Repeats the last column and line of a picture of this size up to the ends of its plane.
Status ExtendPicture(const HwSurface& plane, uint32_t width, uint32_t height);

/// Replaces `luma` by a copy in `filled` if its rows end within a word, or if only `part` of the picture is
/// shown. The copy repeats the edges of what is shown up to its own ends.
Status FillWords(GpuDevice& device, OwnedSurface& filled, const HwSurface*& luma,
                 const std::optional<SurfaceRect>& part = {});

/// Returns how many rows of luma to read. If `part` leaves out only the last rows, as of videos whose height
/// isn't a multiple of a macroblock's, it becomes empty: programs can then read fewer rows, without a copy.
uint32_t RowsToRead(const HwSurface& luma, std::optional<SurfaceRect>& part);

}  // namespace mmd
