#pragma once

#include <cstdint>

namespace mmd {

class GpuDevice;

/// Programs register as providers of capabilities with this, or ask what a device runs, could run and would
/// run. `record` is the program's own. 1 is success, 3 a buffer that is too small; all else failed.
uint32_t HandleCapabilityProviderRequest(void* record, GpuDevice& device, uint32_t frontend);

}  // namespace mmd
