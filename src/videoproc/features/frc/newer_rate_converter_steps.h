#pragma once

#include <cstdint>

#include "gpu/video_surface.h"
#include "videoproc/features/frc/conversion_steps.h"

// The kernels of the newer frame rate converter. Each function runs one.

namespace mmd::newer_rate {

struct StillParts {
    const HwSurface &before, &now;  ///< two pictures, downscaled and blurred
    VectorPair moved;               ///< the motion between them
    const HwSurface& history;       ///< for how many pictures each pixel has been static
    const HwSurface& parts;         ///< gets a mask: white for static pixels
    float shrunk;                   ///< how much smaller the pictures are than the video
    uint32_t block;                 ///< pixels to each side of the blocks that have vectors
};
Status FindStillParts(GpuDevice& device, const StillParts& step);

/// Converts the vectors of a motion search from half pixels to 1/128, the unit of `Interpolate`.
struct VectorShift {
    VectorPair from, to;
    const HwSurface &statistics, &fallback, &difficult;  ///< see `VectorCorrection`, which also writes them
    uint32_t shift;                                      ///< power of two by which vectors are multiplied
    bool findsDifficultBlocks;                           ///< writes `difficult`
};
Status ShiftVectors(GpuDevice& device, const VectorShift& step);

/// Converts vectors like `VectorShift`, corrects them by earlier ones, and judges whether motion fits.
struct VectorCorrection {
    VectorPair from;                            ///< vectors of the search
    VectorPair differences;                     ///< how much each block differs from where its vector leads
    VectorPair to;                              ///< gets the result
    VectorPair last;                            ///< the results for the pair of pictures before
    const HwSurface& lastButOne;                ///< `toOlder` of the pair before that
    const HwSurface &statistics, &accumulator;  ///< what the kernel keeps from picture to picture
    const HwSurface& sceneChange;               ///< the result of `SceneChangeDetector`
    const HwSurface& fallback;                  ///< gets a number that isn't 0 if motion explains too little
    const HwSurface& difficult;                 ///< gets a mask of blocks that motion doesn't explain
    uint32_t shift;                             ///< power of two by which vectors are multiplied
    uint32_t timeCoefficient;                   ///< 25 in playback; what the kernel does with it isn't known
    uint32_t fallbackStrength;                  ///< 0 to 100; decides when pictures are only blended
    uint32_t longVector, hidden;                ///< limits for the length of vectors and for hidden parts
    bool findsDifficultBlocks;                  ///< writes `difficult`
};
Status CorrectVectors(GpuDevice& device, const VectorCorrection& step);

/// Makes a frame between two pictures. `difficult` is the mask of `VectorCorrection`, or null without one.
Status Interpolate(GpuDevice& device, const PictureBetween& step, const HwSurface* difficult);

/// Blends two pictures without motion. `share`: that of the newer one, 0 to 1.
Status Blend(GpuDevice& device, VideoSurface& older, VideoSurface& newer, VideoSurface& output, float share);

}  // namespace mmd::newer_rate
