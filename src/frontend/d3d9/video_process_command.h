#pragma once

#include <cstdint>
#include <vector>

#include "frontend/d3d9/extension_device.h"
#include "gpu/video_surface.h"
#include "videoproc/blit/demo_split.h"
#include "videoproc/features/frc/rate_watch.h"

namespace mmd {

/// A video processor of an application.
class VideoProcessCommand final : public ExtensionDevice {
public:
    explicit VideoProcessCommand(Dx9GpuDevice& device);
    ~VideoProcessCommand() override;

    uint32_t Create(const HostExtensionRequest& request) override;
    uint32_t SetRenderTarget(const HostExtensionTarget& target) override;
    uint32_t Execute(const HostExtensionBlit& blit) override;

private:
    /// Finds out how the blit goes on from the last one.
    void FindProgress(BlitParams& params);

    DemoSplit processor_;
    const uint32_t number_;     ///< counts the processors of the process
    DeintMode deinterlacer_{};  ///< that the application has chosen
    Ref<VideoSurface> target_;
    FieldWatch fields_;
    RateWatch rates_;
    // Of the last blit, for the memory of their lists.
    std::vector<BlitSample> samples_;
    BlitParams params_;
};

}  // namespace mmd
