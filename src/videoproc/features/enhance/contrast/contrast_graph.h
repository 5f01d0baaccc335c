#pragma once

#include <span>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/enhance/contrast/equalisation.h"

namespace mmd {

/// What developers see of a contrast feature at work.
struct ContrastGraph {
    const ToneCurve* curve = nullptr;
    const ToneCurve* plainCurve = nullptr;      ///< to compare with
    std::span<const float> histogram{};         ///< in the other corner
    std::span<const float> clippedHistogram{};  ///< above it
};

/// Draws into the upper left corner of an NV12 picture, and the histograms into the lower right one.
Status DrawContrastGraph(VideoSurface& target, const ContrastGraph& graph);

/// Draws only the points of a curve, so that the picture stays visible around them.
void DrawContrastCurve(VideoSurface& target, const ToneCurve& curve);

}  // namespace mmd
