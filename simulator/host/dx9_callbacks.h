#pragma once

#include "mmd/host_interface.h"
#include "simulator/host/faults.h"

namespace sim {

/// The callbacks that a Direct3D 9 host passes to the library, without those that `faults` marks as missing.
/// Each finds its host by the device handle in its first argument.
mmd::MmdllHostRecord Dx9Callbacks(const FaultPlan& faults);

}  // namespace sim
