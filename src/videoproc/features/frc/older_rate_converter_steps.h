#pragma once

#include <cstdint>

#include "gpu/video_surface.h"
#include "videoproc/features/frc/conversion_steps.h"

// The steps of the older converter. Each runs one kernel. An area limits it to a part of the film.

namespace mmd::older_rate {

struct StillParts {
    const HwSurface &before, &now;  ///< smaller and blurred
    const HwSurface& history;       ///< for how long each place has stood still
    const HwSurface& parts;         ///< white where it does
};
Status FindStillParts(GpuDevice& device, const StillParts& step);

/// Makes vectors as they were found into those that pictures are mixed with.
struct VectorShift {
    VectorPair from, to;
    int32_t shift;
    float density;  ///< blocks for each 16 pixels
};
Status ShiftVectors(GpuDevice& device, const VectorShift& step);

/// The same where earlier vectors are known. Also decides whether they explain the film.
struct VectorCorrection {
    VectorPair from, differences, to;
    const HwSurface& last;  ///< forward vectors
    const HwSurface &output, &statistics, &accumulator, &sceneChange, &fallback;
    int32_t longVector, hidden;  ///< from where on vectors are long, and much is hidden
    int32_t shift, unpackShift;
    float density;
    uint32_t timeDivisor;
    int32_t strength;
};
Status CorrectVectors(GpuDevice& device, const VectorCorrection& step);

/// Makes the mask for a picture between two others.
struct MaskMerge {
    const HwSurface &before, &after;
    VectorPair moved;
    const HwSurface &from, &to, &fallback;
    float pixel;  ///< of the film, for each of the mask
    float share;
    uint32_t block;
};
Status MergeMasks(GpuDevice& device, const MaskMerge& step, const SurfaceRect* area);

/// `usesHidden`: looks for what one of the two pictures hides.
Status Interpolate(GpuDevice& device, const PictureBetween& step, bool usesHidden, const SurfaceRect* area);

}  // namespace mmd::older_rate
