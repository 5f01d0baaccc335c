#pragma once

#include "frontend/d3d9/extension_device.h"

namespace mmd {

/// Lets tools run single jobs of video processing.
class ShaderTestCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid{0x603A4756, 0xA864, 0x4F91, {0xBB, 0x62, 0x2C, 0x93, 0x5B, 0x7A, 0x13, 0x91}};

    explicit ShaderTestCommand(MmdDx9Device& device) : ExtensionDevice(device) {}

    uint32_t Execute(const HostExtensionBlit& blit) override;
};

}  // namespace mmd
