#pragma once

#include "frontend/d3d9/extension_device.h"
#include "mmd/private_devices.h"

namespace mmd {

/// Takes commands of tools that run single jobs of video processing (mmd/video_jobs.h). The tools create it
/// like a video processor, with the GUID `kGuid`.
class ShaderTestCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kShaderTests;

    explicit ShaderTestCommand(Dx9GpuDevice& device) : ExtensionDevice(device) {}

    uint32_t Execute(const HostExtensionBlit& blit) override;
};

}  // namespace mmd
