#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

class CscMatrix;

/// Raises red, green and blue of an NV12 picture to a power. Both surfaces may be the same. `toRgb` also
/// tells how colours are adjusted.
Status CorrectGamma(VideoSurface& target, VideoSurface& source, const CscMatrix& toRgb, float gamma);

/// Whether the device has the kernel for it.
bool CanCorrectGamma(GpuDevice& device);

}  // namespace mmd
