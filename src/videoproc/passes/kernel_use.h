#pragma once

namespace mmd {

class GpuDevice;

/// Whether operations that exist as kernels and as shaders run as kernels on this device: from GPU family 143
/// on, and where a setting says so.
bool UsesKernels(const GpuDevice& device);

}  // namespace mmd
