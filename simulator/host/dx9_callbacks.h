#pragma once

#include "mmd/host_interface.h"
#include "simulator/host/faults.h"

namespace sim {

/// The callbacks of the Direct3D 9 path, without those that the plan leaves out. Each finds its host by the
/// device that the library names.
mmd::MmdllHostRecord Dx9Callbacks(const FaultPlan& faults);

}  // namespace sim
