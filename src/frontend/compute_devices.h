#pragma once

#include "mmd/compute_records.h"

namespace mmd {

class GpuDevice;

/// Answers a compute application's query for devices: the GPU behind the host's device is the only one. The
/// outcome is written to `list.status`.
void ListComputeDevices(GpuDevice& device, ComputeDeviceList& list);
void ListComputeDevices(GpuDevice& device, ComputeAdapterDeviceList& list);

}  // namespace mmd
