#pragma once

#include "mmd/composition_records.h"

namespace mmd {

class GpuDevice;

/// Whether the display's plane shows YUV of ten bits, and the GPU composes it.
bool HasDeepOverlay(GpuDevice& device);

/// What a host learns before it composes frames.
CompositionCaps DescribeComposition(GpuDevice& device);

}  // namespace mmd
