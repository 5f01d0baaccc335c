#pragma once

#include "gpu/video_surface.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/features/blit_params.h"
#include "videoproc/scaling/scaling_blit.h"

namespace mmd {

FilterChoice ChooseFilter(const GpuDevice& device, const BlitParams& params);

/// How a picture gets its colours. All of it is decided before it is brought onto the target.
struct BlitPlan {
    CscMatrix matrix;            ///< makes RGB of the picture
    ColorControls last{};        ///< what adjusts YUV on its way to the target
    bool isLimitedLast = false;  ///< RGB gets its range from 16 to 235 once all is drawn
    FilterChoice scaling{};

    /// For what lies over and around the picture, which nothing adjusts.
    CscMatrix PlainMatrix() const { return CscMatrix(matrix.Conversion()); }
};

/// `isShown`: there is a picture, not just texts.
BlitPlan PlanBlit(const VideoSurface& target, const BlitParams& params, bool isShown);

}  // namespace mmd
