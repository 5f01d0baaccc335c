#pragma once

#include "frontend/d3d9/extension_device.h"
#include "mmd/private_devices.h"

namespace mmd {

/// Takes commands of programs that ask which video features would run on a computer that they describe
/// (mmd/system_description.h). The programs create it like a video processor, with the GUID `kGuid`.
class CapsReportCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kCapabilityReport;

    explicit CapsReportCommand(Dx9GpuDevice& device) : ExtensionDevice(device) {}

    /// Returns 1 after a report, and 0 without one: no code of host_result.h, but why isn't known.
    uint32_t Execute(const HostExtensionBlit& blit) override;
};

}  // namespace mmd
