#pragma once

#include "frontend/d3d9/extension_device.h"
#include "mmd/private_devices.h"

namespace mmd {

/// Takes commands of programs that choose which video features run, or ask which ones do
/// (mmd/capability_provider.h). The programs create it like a video processor, with the GUID `kGuid`.
class CapsProviderCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kCapabilityProvider;

    explicit CapsProviderCommand(Dx9GpuDevice& device) : ExtensionDevice(device) {}

    uint32_t Execute(const HostExtensionBlit& blit) override;
};

}  // namespace mmd
