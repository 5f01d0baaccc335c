#pragma once

#include "frontend/d3d9/extension_device.h"
#include "mmd/guid.h"
#include "videoproc/jobs/command_op_runner.h"

namespace mmd {

/// Searches for motion, scales and converts frame rates for applications that steady films themselves.
class StabilizationCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid{0xD9F7A56C, 0x32DD, 0x4314, {0xAC, 0x5A, 0x79, 0x00, 0xB5, 0x51, 0x5B, 0x8E}};

    explicit StabilizationCommand(MmdDx9Device& device);

    uint32_t Execute(const HostExtensionBlit& blit) override;

private:
    CommandOpRunner runner_;
};

}  // namespace mmd
