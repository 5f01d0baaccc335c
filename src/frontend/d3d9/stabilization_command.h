#pragma once

#include "frontend/d3d9/extension_device.h"
#include "mmd/private_devices.h"
#include "videoproc/jobs/command_op_runner.h"

namespace mmd {

/// Searches for motion, scales, and converts frame rates for applications that stabilise videos themselves
/// (mmd/steadying_records.h). They create it like a video processor, with the GUID `kGuid`.
class StabilizationCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kStabilization;

    explicit StabilizationCommand(Dx9GpuDevice& device);

    uint32_t Execute(const HostExtensionBlit& blit) override;

private:
    CommandOpRunner runner_;
};

}  // namespace mmd
