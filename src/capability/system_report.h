#pragma once

#include "gpu/surface_format.h"
#include "mmd/system_description.h"

namespace mmd {

class GpuDevice;

/// Returns the features that would run for a video of this format on the computer that `system` describes.
/// The device's own decisions aren't changed.
SystemReport PredictFeatures(const SystemDescription& system, SurfaceFormat format, GpuDevice& device);

}  // namespace mmd
