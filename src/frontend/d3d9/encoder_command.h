#pragma once

#include <memory>

#include "encode/framework/interface_handler.h"
#include "frontend/d3d9/extension_device.h"

namespace mmd {

/// The private device through which Direct3D 9 applications reach encoders (mmd/encoder_records.h). A blit
/// carries a command. Its first sample is the host's own; the others are surfaces that the command is about.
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
