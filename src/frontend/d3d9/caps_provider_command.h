#pragma once

#include "frontend/d3d9/extension_device.h"
#include "mmd/private_devices.h"

namespace mmd {

/// The private device of programs that choose which video features run, or ask for them
/// (mmd/capability_provider.h).
class CapsProviderCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kCapabilityProvider;

    explicit CapsProviderCommand(Dx9GpuDevice& device) : ExtensionDevice(device) {}

    uint32_t Execute(const HostExtensionBlit& blit) override;
};

}  // namespace mmd
