#pragma once

#include <memory>

#include "encode/framework/interface_handler.h"
#include "frontend/d3d9/extension_device.h"

namespace mmd {

/// The way of a Direct3D 9 application to an encoder. A blit carries a command; its first sample is the
/// host's, the others are surfaces that the command is about.
class EncoderCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kEncoders;

    explicit EncoderCommand(Dx9GpuDevice& device) : ExtensionDevice(device) {}

    uint32_t Create(const HostExtensionRequest& request) override;
    uint32_t Execute(const HostExtensionBlit& blit) override;

private:
    std::unique_ptr<InterfaceHandler> encoder_;
    std::vector<VideoSurface*> surfaces_;  ///< of the present command
};

}  // namespace mmd
