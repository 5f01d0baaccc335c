#pragma once

#include "mmd/dxx_interface.h"
#include "simulator/host/faults.h"

namespace sim {

/// The callbacks of the Direct3D 11 path, without those that the plan leaves out.
mmd::DxxRuntimeCallbacks Dx11Callbacks(const FaultPlan& faults);

}  // namespace sim
