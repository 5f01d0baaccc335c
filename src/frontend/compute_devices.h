#pragma once

#include "mmd/compute_records.h"

namespace mmd {

class GpuDevice;

/// Tells an application about the one GPU behind the host's device.
void ListComputeDevices(GpuDevice& device, ComputeDeviceList& list);
void ListComputeDevices(GpuDevice& device, ComputeAdapterDeviceList& list);

}  // namespace mmd
