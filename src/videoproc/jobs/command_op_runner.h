#pragma once

#include <cstdint>
#include <span>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/frc/frame_history.h"
#include "videoproc/features/frc/older_rate_converter.h"

namespace mmd {

/// Steps of video processing that an application asks for by a code.
class CommandOpRunner {
public:
    enum Code : uint32_t {
        Scale = 18,             ///< the second surface into the first one
        ComparePictures = 21,   ///< how blocks moved: into the first surface, of the other two
        ConvertFrameRate = 29,  ///< the first surface is the film, the second one the next frame
    };

    explicit CommandOpRunner(GpuDevice& device) : device_(device), history_(device), converter_(device) {}

    /// What the data hold depends on the code. Without them, or with other surfaces, it fails.
    Status Run(uint32_t code, std::span<VideoSurface* const> surfaces, const void* data);

private:
    Status Convert(VideoSurface& picture, VideoSurface& output, uint32_t phase);

    GpuDevice& device_;
    FrameHistory history_;
    OlderRateConverter converter_;
};

}  // namespace mmd
