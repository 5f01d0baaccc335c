#pragma once

#include "mmd/composition_records.h"

namespace mmd {

class MmdDeviceBase;

/// Whether the display's plane shows YUV of ten bits, and the GPU composes it.
bool HasDeepOverlay(MmdDeviceBase& device);

/// What a host learns before it composes frames.
CompositionCaps DescribeComposition(MmdDeviceBase& device);

}  // namespace mmd
