#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// For programs that read whole words of luma: where a row ends within one, `luma` becomes a copy whose last
/// column goes on to the end of its word. `filled` holds it.
Status FillWords(MmdDeviceBase& device, OwnedSurface& filled, const HwSurface*& luma);

}  // namespace mmd
