#pragma once

#include <span>

#include "module/gpu_job_context.h"

namespace mmd {

/// Lets one side of the GPU, graphics or the video engines, use surfaces that both share: the commands that
/// use them are submitted while this lives (`SyncSide` explains why). `surfaces` must stay valid.
class SurfaceAccess {
public:
    SurfaceAccess(GpuJobContext& context, SyncSide side, std::span<VideoSurface* const> surfaces)
        : context_(context), side_(side), surfaces_(surfaces) {
        for (VideoSurface* const surface : surfaces_) context_.BeginAccess(side_, *surface);
    }
    SurfaceAccess(const SurfaceAccess&) = delete;
    SurfaceAccess& operator=(const SurfaceAccess&) = delete;
    ~SurfaceAccess() {
        for (VideoSurface* const surface : surfaces_) context_.EndAccess(side_, *surface);
    }

private:
    GpuJobContext& context_;
    const SyncSide side_;
    const std::span<VideoSurface* const> surfaces_;
};

}  // namespace mmd
