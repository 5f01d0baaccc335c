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
    CscMatrix matrix;              ///< converts the picture to RGB, with the colour controls
    ColorControls forYuvTarget{};  ///< colour controls that a pass of its own applies, as YUV gets no matrix
    bool limitsRangeLast = false;  ///< RGB becomes studio range, 16 to 235, after everything has been drawn
    FilterChoice scaling{};

    /// Returns the same conversion for background and overlays, which get no colour controls.
    CscMatrix PlainMatrix() const { return CscMatrix(matrix.Conversion()); }
};

/// Makes the plan, before anything is drawn. `hasPicture`: there is a visible picture, not just overlays.
BlitPlan PlanBlit(const VideoSurface& target, const BlitParams& params, bool hasPicture);

}  // namespace mmd
