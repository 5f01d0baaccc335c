#pragma once

#include <optional>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Lets the last column and line of a picture that fills so much of a plane go on to the plane's ends, for
/// programs that look around each pixel.
Status ExtendPicture(const HwSurface& plane, uint32_t width, uint32_t height);

/// For programs that read whole words of luma: where a row ends within one, `luma` becomes a copy whose last
/// column goes on to the end of its word. `filled` holds it. If only a part of the picture is shown, it
/// becomes a copy in which that part goes on to all sides.
Status FillWords(GpuDevice& device, OwnedSurface& filled, const HwSurface*& luma,
                 const std::optional<SurfaceRect>& part = {});

/// How many rows of luma to read. Where the part leaves out only the last ones, as of films that end within a
/// macroblock, that is enough: `part` is empty then, and nothing has to be copied for it.
uint32_t RowsToRead(const HwSurface& luma, std::optional<SurfaceRect>& part);

}  // namespace mmd
