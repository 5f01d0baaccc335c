#pragma once

#include <optional>

#include "capability/queue_pause.h"
#include "frontend/d3d9/extension_device.h"
#include "mmd/private_devices.h"

namespace mmd {

/// Tells programs that transcode which videos the GPU decodes, for them to encode (mmd/encode_support.h).
/// The programs create it like a video processor, with the GUID `kGuid`.
class EncodeSupportCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kEncodeSupport;

    explicit EncodeSupportCommand(Dx9GpuDevice& device) : ExtensionDevice(device) {}

    uint32_t BeginFrame() override;
    uint32_t EndFrame(const HostExtensionFrame& frame) override;
    uint32_t Execute(const HostExtensionBlit& blit) override;

private:
    /// From `BeginFrame` to `EndFrame`, no event of the host changes features: a frame's answers agree.
    std::optional<QueuePause> pause_;
};

}  // namespace mmd
