#pragma once

#include "gpu/video_surface.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/features/blit_params.h"
#include "videoproc/scaling/scaling_blit.h"

namespace mmd {

/// Chooses the filter that scales the video of a blit.
FilterChoice ChooseFilter(const GpuDevice& device, const BlitParams& params);

/// How a blit converts and scales its picture.
struct BlitPlan {
    CscMatrix matrix;            ///< converts the picture to RGB, with the colour controls
    ColorControls last{};        ///< the colour controls for a YUV target, where no matrix applies them
    bool isLimitedLast = false;  ///< RGB becomes studio range, 16 to 235, after everything is drawn
    FilterChoice scaling{};

    /// Returns the same conversion for background and overlays, which get no colour controls.
    CscMatrix PlainMatrix() const { return CscMatrix(matrix.Conversion()); }
};

/// Decides that before anything is drawn. `isShown`: there is a picture, not just overlays.
BlitPlan PlanBlit(const VideoSurface& target, const BlitParams& params, bool isShown);

}  // namespace mmd
