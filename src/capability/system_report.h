#pragma once

#include "gpu/surface_format.h"
#include "mmd/system_description.h"

namespace mmd {

class GpuDevice;

/// What would run on the described computer for a picture of this format. The device's own computer stays as
/// it is.
SystemReport ReportOn(const SystemDescription& system, SurfaceFormat format, GpuDevice& device);

}  // namespace mmd
