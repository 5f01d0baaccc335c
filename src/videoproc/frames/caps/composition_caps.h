#pragma once

#include "mmd/composition_records.h"

namespace mmd {

class GpuDevice;

/// Whether the display's overlay can show 10-bit YUV, and the GPU can compose frames for that.
bool HasDeepOverlay(GpuDevice& device);

/// Describes to applications what can be composed.
CompositionCaps DescribeComposition(GpuDevice& device);

}  // namespace mmd
