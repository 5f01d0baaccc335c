#pragma once

#include <cstdint>

namespace mmd {

class GpuDevice;

/// Loads a library that is installed beside the driver, for an application, which calls it and frees it by
/// the returned handle. 0: there is no such library.
uint64_t LoadEncoderLibrary(const GpuDevice& device, const char* name);

}  // namespace mmd
