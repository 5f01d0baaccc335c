#pragma once

#include <mutex>
#include <span>

#include "gpu/video_surface.h"
#include "module/gpu_job_context.h"
#include "platform/sync.h"

namespace mmd {

/// One side's turn at surfaces, as `TurnOf` explains: its work is sent while this lives. Surfaces in a list
/// must stay there.
class SurfaceTurn {
public:
    SurfaceTurn(GpuJobContext& context, TurnOf side, VideoSurface& surface)
        : SurfaceTurn(context, side, std::span(&only_, 1), &surface) {}
    SurfaceTurn(GpuJobContext& context, TurnOf side, std::span<VideoSurface* const> surfaces)
        : SurfaceTurn(context, side, surfaces, nullptr) {}
    SurfaceTurn(const SurfaceTurn&) = delete;
    SurfaceTurn& operator=(const SurfaceTurn&) = delete;
    ~SurfaceTurn() {
        for (VideoSurface* const surface : surfaces_) context_.EndTurn(side_, *surface);
    }

private:
    SurfaceTurn(GpuJobContext& context, TurnOf side, std::span<VideoSurface* const> surfaces,
                VideoSurface* only)
        : context_(context), side_(side), only_(only), surfaces_(surfaces) {
        for (VideoSurface* const surface : surfaces_) context_.BeginTurn(side_, *surface);
    }

    GpuJobContext& context_;
    const TurnOf side_;
    VideoSurface* const only_;
    const std::span<VideoSurface* const> surfaces_;
};

/// Graphics has the surface, and this thread has graphics, while it lives.
class GraphicsTurn {
public:
    explicit GraphicsTurn(VideoSurface& surface);

private:
    const std::scoped_lock<platform::Mutex> lock_;
    const SurfaceTurn turn_;
};

}  // namespace mmd
