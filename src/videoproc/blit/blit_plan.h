#pragma once

#include "gpu/video_surface.h"
#include "videoproc/blit/blit_params.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/scaling/polyphase_scaler.h"

namespace mmd {

/// The filter that a film's pictures are scaled with.
struct FilterChoice {
    ScalerFilter filter{};
    bool isForced = false;  ///< also where they keep their size
    bool shrinks = false;   ///< pictures get smaller, and nobody asked for a filter
};
FilterChoice ChooseFilter(const GpuDevice& device, const BlitParams& params);

/// How a picture and the texts over it get their colours, and where they meet. All of it is decided before
/// anything is drawn.
struct BlitPlan {
    CscMatrix matrix;  ///< makes RGB of the picture
    /// What adjusts YUV: before texts lie over the picture, or else on its way to the target.
    ColorControls first{}, last{};
    bool isLimitedLast = false;  ///< RGB gets its range from 16 to 235 once all is drawn
    FilterChoice scaling{};

    /// Texts meet the picture while its pixels are still YUV, where the GPU has a program for that.
    bool meetsTextsInYuv = false;
    /// Else on a surface of this format, which then goes to the target. `Invalid`: on the target itself.
    SurfaceFormat canvas = SurfaceFormat::Invalid;

    /// For what lies over and around the picture, which nothing adjusts.
    CscMatrix PlainMatrix() const { return CscMatrix(matrix.Conversion()); }
};

/// The order of its colours makes no difference to what a target shows.
bool ShowsRgb(const VideoSurface& target);

/// `picture` is what is made of the current one; null where only texts are shown. `changesLight`: the GPU
/// fits its light to the target.
BlitPlan PlanBlit(const VideoSurface& target, const BlitParams& params, const VideoSurface* picture,
                  bool changesLight);

}  // namespace mmd
