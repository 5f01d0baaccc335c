#pragma once

namespace mmd {

class GpuDevice;

/// Whether operations for which there are both drawing shaders and compute kernels run as kernels: from GPU
/// family 143 on, which lacks most of the shaders, or by a setting.
bool UsesKernels(const GpuDevice& device);

}  // namespace mmd
