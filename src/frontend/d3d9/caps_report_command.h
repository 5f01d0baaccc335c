#pragma once

#include "frontend/d3d9/extension_device.h"
#include "mmd/private_devices.h"

namespace mmd {

/// Tells programs which features of video quality would run on a computer that they describe.
class CapsReportCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kCapabilityReport;

    explicit CapsReportCommand(Dx9GpuDevice& device) : ExtensionDevice(device) {}

    /// 1 after a report, 0 without one.
    uint32_t Execute(const HostExtensionBlit& blit) override;
};

}  // namespace mmd
