#pragma once

#include <span>

#include "gpu/video_surface.h"
#include "videoproc/features/enhance/contrast/equalisation.h"

namespace mmd {

/// What developers may see of a contrast feature at work.
struct ContrastGraph {
    const ToneCurve* curve = nullptr;           ///< null: isn't drawn
    const ToneCurve* plainCurve = nullptr;      ///< without smoothing and limits; drawn darker; may be null
    std::span<const float> histogram{};         ///< empty: neither histogram is drawn
    std::span<const float> clippedHistogram{};  ///< with high bins cut; drawn above the other one
};

/// Draws curves into the upper left corner of an NV12 picture, and histograms into the lower right one.
Status DrawContrastGraph(VideoSurface& target, const ContrastGraph& graph);

/// Draws a curve without a background, so that the picture stays visible.
void DrawContrastCurve(VideoSurface& target, const ToneCurve& curve);

}  // namespace mmd
