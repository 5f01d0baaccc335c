#pragma once

#include <span>

#include "module/gpu_job_context.h"

namespace mmd {

/// One side's turn at surfaces, as `TurnOf` explains: its work is sent while this lives. The list must stay.
class SurfaceTurn {
public:
    SurfaceTurn(GpuJobContext& context, TurnOf side, std::span<VideoSurface* const> surfaces)
        : context_(context), side_(side), surfaces_(surfaces) {
        for (VideoSurface* const surface : surfaces_) context_.BeginTurn(side_, *surface);
    }
    SurfaceTurn(const SurfaceTurn&) = delete;
    SurfaceTurn& operator=(const SurfaceTurn&) = delete;
    ~SurfaceTurn() {
        for (VideoSurface* const surface : surfaces_) context_.EndTurn(side_, *surface);
    }

private:
    GpuJobContext& context_;
    const TurnOf side_;
    const std::span<VideoSurface* const> surfaces_;
};

}  // namespace mmd
