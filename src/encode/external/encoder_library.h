#pragma once

#include <cstdint>

namespace mmd {

class GpuDevice;

/// Loads a library beside the driver's for an application, which calls it and frees it by this handle. 0:
/// there is no such library.
uint64_t LoadEncoderLibrary(const GpuDevice& device, const char* name);

}  // namespace mmd
