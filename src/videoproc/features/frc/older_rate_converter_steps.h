#pragma once

#include <cstdint>

#include "gpu/video_surface.h"
#include "videoproc/features/frc/conversion_steps.h"

// The kernels of the older frame rate converter. Each function runs one, for an `area` or, if null, for all.

namespace mmd::older_rate {

struct StillParts {
    const HwSurface &before, &now;  ///< two pictures, downscaled and blurred
    const HwSurface& history;       ///< for how many pictures each pixel has been static
    const HwSurface& parts;         ///< gets a mask: white for static pixels
};
Status FindStillParts(GpuDevice& device, const StillParts& step);

/// Converts the vectors of a motion search from half pixels to 1/128, the unit of `Interpolate`.
struct VectorShift {
    VectorPair from, to;
    int32_t shift;  ///< vectors are multiplied by this power of two, and divided by `density`
    float density;  ///< vectors for each 16 pixels
};
Status ShiftVectors(GpuDevice& device, const VectorShift& step);

/// Converts vectors like `VectorShift`, corrects them by earlier ones, and judges whether motion fits.
struct VectorCorrection {
    VectorPair from;                                     ///< vectors of the search
    VectorPair differences;                              ///< how much blocks differ from where vectors lead
    VectorPair to;                                       ///< gets the result
    const HwSurface& last;                               ///< `toOlder` of the pair of pictures before
    const HwSurface &output, &statistics, &accumulator;  ///< for the kernel's own use
    const HwSurface& sceneChange;                        ///< the result of `SceneChangeDetector`
    const HwSurface& fallback;   ///< gets a number that isn't 0 if motion explains too little
    int32_t longVector, hidden;  ///< limits for the length of vectors and for hidden parts
    int32_t shift;               ///< 6 in playback; what the kernel does with it isn't known
    int32_t unpackShift;         ///< power of two by which vectors are multiplied
    float density;               ///< vectors for each 16 pixels
    uint32_t timeDivisor;        ///< the kernel gets 100 divided by it, as "timeCoef"
    int32_t fallbackStrength;    ///< 0 to 100; decides when pictures are only blended
};
Status CorrectVectors(GpuDevice& device, const VectorCorrection& step);

/// Moves the mask of static parts to the position of an interpolated frame.
struct MaskMerge {
    const HwSurface &before, &after;        ///< both pictures, downscaled and blurred
    VectorPair moved;                       ///< the motion between them
    const HwSurface &from, &to, &fallback;  ///< the mask, the result, and `VectorCorrection::fallback`
    float pixel;                            ///< pixels of the video for one of the mask, in each direction
    float share;                            ///< position of the frame: 0 (older picture) to 1
    uint32_t block;                         ///< pixels to each side of the blocks that have vectors
};
Status MergeMasks(GpuDevice& device, const MaskMerge& step, const SurfaceRect* area);

/// Makes a frame between two pictures. `usesHidden`: looks for blocks that one of them hides.
Status Interpolate(GpuDevice& device, const PictureBetween& step, bool usesHidden, const SurfaceRect* area);

}  // namespace mmd::older_rate
