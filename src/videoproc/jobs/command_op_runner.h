#pragma once

#include <cstdint>
#include <span>

#include "gpu/video_surface.h"
#include "mmd/steadying_records.h"
#include "services/status.h"
#include "videoproc/features/frc/frame_history.h"
#include "videoproc/features/frc/older_rate_converter.h"

namespace mmd {

/// Runs single steps, or "ops" (`mmd/steadying_records.h`), for applications that stabilise videos.
class CommandOpRunner {
public:
    explicit CommandOpRunner(GpuDevice& device) : device_(device), converter_(device) {}

    /// Runs and submits a step. Fails if `data`, its record, is null, or for a wrong number of surfaces.
    Status Run(SteadyingStep step, std::span<VideoSurface* const> surfaces, const void* data);

private:
    Status Convert(VideoSurface& picture, VideoSurface& output, uint32_t phase);

    GpuDevice& device_;
    // For `ConvertFrameRate`.
    FrameHistory history_;
    OlderRateConverter converter_;
};

}  // namespace mmd
