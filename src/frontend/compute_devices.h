#pragma once

#include "mmd/compute_records.h"

namespace mmd {

class GpuDevice;

/// Lists a compute application's devices: only the GPU behind the host's device. Sets `list.status`.
void ListComputeDevices(GpuDevice& device, ComputeDeviceList& list);
void ListComputeDevices(GpuDevice& device, ComputeAdapterDeviceList& list);

}  // namespace mmd
