#pragma once

#include <cstdint>

namespace mmd {

class GpuDevice;

/// Handles a request of an external program. The program registers itself as the process's capability
/// provider, which has a say in which video features run, or asks which features a device supports and would
/// run. `record`: one of the requests in `mmd/capability_provider.h`. `processor`: the number of the video
/// processor, or 0. Returns 1 for success, 3 if the program's buffer is too small, and others for failures.
uint32_t HandleCapabilityProviderRequest(void* record, GpuDevice& device, uint32_t processor);

}  // namespace mmd
