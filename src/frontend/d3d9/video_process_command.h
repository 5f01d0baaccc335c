#pragma once

#include <cstdint>
#include <vector>

#include "frontend/d3d9/extension_device.h"
#include "gpu/video_surface.h"
#include "videoproc/blit/demo_split.h"
#include "videoproc/features/frc/rate_watch.h"

namespace mmd {

/// An application's video processor on Direct3D 9. A blit has the video's pictures and subtitles. This class
/// translates them, finds out how playback has gone on since the last blit, and draws the due picture.
class VideoProcessCommand final : public ExtensionDevice {
public:
    explicit VideoProcessCommand(Dx9GpuDevice& device);
    ~VideoProcessCommand() override;

    uint32_t Create(const HostExtensionRequest& request) override;
    uint32_t SetRenderTarget(const HostExtensionTarget& target) override;
    uint32_t Execute(const HostExtensionBlit& blit) override;

private:
    bool ReadSamples(const HostExtensionBlit& blit);
    void ReadBlit(const HostExtensionBlit& blit);
    void FindProgress(BlitParams& params);

    DemoSplit processor_;    ///< draws, and leaves out features in a part if the user wants a demonstration
    const uint32_t number_;  ///< number of the processor in the process, for capability providers
    DeintMode deinterlacer_{};  ///< chosen by the application with the processor's identifier
    Ref<VideoSurface> target_;  ///< empty once the application has destroyed it
    FieldWatch fields_;         ///< lets each picture of interlaced video begin with its first field
    RateWatch rates_;           ///< finds the ratio of frame rates by the blits' times
    // Members only to reuse the memory of their lists from blit to blit.
    std::vector<BlitSample> samples_;
    BlitParams params_;
};

}  // namespace mmd
