#pragma once

#include "frontend/d3d9/extension_device.h"
#include "mmd/guid.h"

namespace mmd {

/// The way of Direct3D 9 applications that provide capabilities, or ask for them.
class CapsProviderCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = "ef00f9ac-1c38-4a82-b5f9-ac2079b12c6f"_guid;

    explicit CapsProviderCommand(MmdDx9Device& device) : ExtensionDevice(device) {}

    uint32_t Execute(const HostExtensionBlit& blit) override;
};

}  // namespace mmd
