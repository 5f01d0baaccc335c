#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

class CscMatrix;

/// Raises red, green and blue of an NV12 picture to the power `gamma`. `toRgb` converts the picture to RGB,
/// and may adjust its colours on the way. `target` and `source` may be the same surface.
Status CorrectGamma(VideoSurface& target, VideoSurface& source, const CscMatrix& toRgb, float gamma);

bool CanCorrectGamma(GpuDevice& device);  ///< whether it has the kernel

}  // namespace mmd
