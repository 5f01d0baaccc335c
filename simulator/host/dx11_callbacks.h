#pragma once

#include "mmd/dxx_interface.h"
#include "simulator/host/faults.h"

namespace sim {

/// The callbacks that a Direct3D 11 host passes to the library, without those that `faults` marks as missing.
mmd::DxxRuntimeCallbacks Dx11Callbacks(const FaultPlan& faults);

}  // namespace sim
