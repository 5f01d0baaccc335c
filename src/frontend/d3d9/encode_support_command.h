#pragma once

#include <optional>

#include "capability/queue_pause.h"
#include "frontend/d3d9/extension_device.h"
#include "mmd/encode_support.h"
#include "mmd/private_devices.h"

namespace mmd {

/// Tells programs that encode a video anew what the GPU does for them.
class EncodeSupportCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kEncodeSupport;

    explicit EncodeSupportCommand(Dx9GpuDevice& device) : ExtensionDevice(device) {}

    uint32_t BeginFrame() override;
    uint32_t EndFrame(const HostExtensionFrame& frame) override;
    uint32_t Execute(const HostExtensionBlit& blit) override;

private:
    std::optional<QueuePause> pause_;  ///< within a frame all answers agree
};

}  // namespace mmd
