#pragma once

#include <cstdint>

#include "frontend/d3d9/extension_device.h"
#include "gpu/video_surface.h"
#include "videoproc/device/hostvp/host_video_process.h"

namespace mmd {

/// A video processor of an application.
class VideoProcessCommand final : public ExtensionDevice {
public:
    explicit VideoProcessCommand(MmdDx9Device& device);

    uint32_t Create(const HostExtensionRequest& request) override;
    uint32_t SetRenderTarget(const HostExtensionTarget& target) override;
    uint32_t Execute(const HostExtensionBlit& blt) override;

private:
    HostVideoProcess processor_;
    uint32_t kind_ = 0;  ///< which of the processors it is
    Ref<VideoSurface> target_;
};

}  // namespace mmd
