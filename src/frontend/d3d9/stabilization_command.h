#pragma once

#include "frontend/d3d9/extension_device.h"
#include "mmd/private_devices.h"
#include "videoproc/jobs/command_op_runner.h"

namespace mmd {

/// The private device of applications that stabilise videos themselves: searches for motion, scales, and
/// converts frame rates (mmd/steadying_records.h).
class StabilizationCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kStabilization;

    explicit StabilizationCommand(Dx9GpuDevice& device);

    uint32_t Execute(const HostExtensionBlit& blit) override;

private:
    CommandOpRunner runner_;
};

}  // namespace mmd
