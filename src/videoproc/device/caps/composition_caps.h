#pragma once

#include "mmd/composition_records.h"

namespace mmd {

class MmdDeviceBase;

/// What a host learns before it composes frames.
CompositionCaps DescribeComposition(MmdDeviceBase& device);

}  // namespace mmd
