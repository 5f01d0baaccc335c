#pragma once

#include "mmd/compute_records.h"

namespace mmd {

class MmdDeviceBase;

/// Tells an application about the one GPU behind the host's device.
void ListComputeDevices(MmdDeviceBase& device, ComputeDeviceList& list);
void ListComputeDevices(MmdDeviceBase& device, ComputeAdapterDeviceList& list);

}  // namespace mmd
