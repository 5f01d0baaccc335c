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

/// Converts vectors of the motion search to the units of `Interpolate`.
struct VectorShift {
    VectorPair from, to;
    const HwSurface &statistics, &fallback, &difficult;  ///< as in `VectorCorrection`
    uint32_t shift;                                      ///< multiplies vectors by a power of two
    bool judgesBlocks;                                   ///< writes `difficult`
};
Status ShiftVectors(GpuDevice& device, const VectorShift& step);

/// The same, but also corrects the vectors by earlier ones, and decides whether they explain the pictures at
/// all.
struct VectorCorrection {
    VectorPair from;
    VectorPair differences;
    VectorPair to;    ///< vectors of the search, what remains of a difference where they lead, and the result
    VectorPair last;  ///< the results for the pair of pictures before
    const HwSurface& lastButOne;  ///< forward vectors of the pair before that
    /// `statistics` and `accumulator` are kept by the kernel, `sceneChange` comes from `SceneChangeDetector`.
    /// `fallback` gets a value that isn't 0 if motion doesn't explain the pictures, and `difficult` a mask of
    /// blocks for which it doesn't.
    const HwSurface &statistics, &accumulator;
    const HwSurface& sceneChange;
    const HwSurface& fallback;
    const HwSurface& difficult;
    uint32_t shift;
    uint32_t timeShare;
    uint32_t strength;
    uint32_t longVector, hidden;  ///< as in `MotionLimits`
    bool judgesBlocks;            ///< writes `difficult`
};
Status CorrectVectors(GpuDevice& device, const VectorCorrection& step);

/// Makes a frame between two pictures. `difficult` is the mask of difficult blocks; null: there is none.
Status Interpolate(GpuDevice& device, const PictureBetween& step, const HwSurface* difficult);

/// Blends two pictures without motion. `share` is as in `PictureBetween`.
Status Blend(GpuDevice& device, VideoSurface& older, VideoSurface& newer, VideoSurface& output, float share);

}  // namespace mmd::newer_rate
