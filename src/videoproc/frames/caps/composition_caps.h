#pragma once

#include "mmd/composition_records.h"

namespace mmd {

class GpuDevice;

/// Whether the display's overlay can show 10-bit YUV, and the GPU can compose frames for that.
bool HasDeepOverlay(GpuDevice& device);

CompositionCaps DescribeComposition(GpuDevice& device);  ///< describes to applications what can be composed

}  // namespace mmd
