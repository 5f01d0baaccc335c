#pragma once

namespace mmd {

class GpuDevice;

/// Whether kernels replace drawing shaders: from family 143 on, which lacks most of these, or by a setting.
bool UsesKernels(const GpuDevice& device);

}  // namespace mmd
