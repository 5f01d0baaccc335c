#pragma once

namespace mmd {

class GpuDevice;

/// Whether operations that exist as kernels and as shaders run as kernels on this device.
bool UsesKernels(const GpuDevice& device);

}  // namespace mmd
