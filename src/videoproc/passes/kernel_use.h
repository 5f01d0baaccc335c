#pragma once

namespace mmd {

class GpuDevice;

/// Whether operations that exist in both forms run as kernels: from GPU family 143 on, or by a setting.
bool UsesKernels(const GpuDevice& device);

}  // namespace mmd
