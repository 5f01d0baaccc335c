#pragma once

#include <cstdint>

#include "gpu/video_surface.h"
#include "videoproc/features/frc/conversion_steps.h"

// The kernels of the older frame rate converter. Each function runs one. An `area` limits it to a part of the
// picture; null: all of it.

namespace mmd::older_rate {

struct StillParts {
    const HwSurface &before, &now;  ///< two pictures, downscaled and blurred
    const HwSurface& history;       ///< for how many pictures each pixel has been static
    const HwSurface& parts;         ///< gets a mask: white for static pixels
};
Status FindStillParts(GpuDevice& device, const StillParts& step);

/// Converts vectors of the motion search to the units of `Interpolate`.
struct VectorShift {
    VectorPair from, to;
    int32_t shift;  ///< multiplies vectors by a power of two
    float density;  ///< blocks for each 16 pixels
};
Status ShiftVectors(GpuDevice& device, const VectorShift& step);

/// The same, but also corrects the vectors by earlier ones, and decides whether they explain the pictures at
/// all.
struct VectorCorrection {
    VectorPair from;
    VectorPair differences;
    VectorPair to;  ///< vectors of the search, what remains of a difference where they lead, and the result
    const HwSurface& last;  ///< forward vectors of the pair of pictures before
    /// The first three are kept by the kernel, `sceneChange` comes from `SceneChangeDetector`. `fallback`
    /// gets a value that isn't 0 if motion doesn't explain the pictures.
    const HwSurface &output, &statistics, &accumulator;
    const HwSurface& sceneChange;
    const HwSurface& fallback;
    int32_t longVector, hidden;  ///< as in `MotionLimits`
    int32_t shift;
    int32_t unpackShift;  ///< that of `VectorShift`
    float density;        ///< as in `VectorShift`
    uint32_t timeDivisor;
    int32_t strength;  ///< 0 to 100: how complicated motion may be
};
Status CorrectVectors(GpuDevice& device, const VectorCorrection& step);

/// Moves the mask of static parts to the position of an interpolated frame.
struct MaskMerge {
    const HwSurface &before, &after;        ///< both pictures, downscaled and blurred
    VectorPair moved;                       ///< the motion between them
    const HwSurface &from, &to, &fallback;  ///< the mask, the result, and `VectorCorrection::fallback`
    float pixel;                            ///< pixels of the video for one of the mask
    float share;                            ///< as in `PictureBetween`, like the next
    uint32_t block;
};
Status MergeMasks(GpuDevice& device, const MaskMerge& step, const SurfaceRect* area);

/// Makes a frame between two pictures. `usesHidden`: looks for parts that one of them hides.
Status Interpolate(GpuDevice& device, const PictureBetween& step, bool usesHidden, const SurfaceRect* area);

}  // namespace mmd::older_rate
