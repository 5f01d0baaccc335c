#pragma once

#include <cstdint>

#include "gpu/video_surface.h"
#include "videoproc/features/frc/conversion_steps.h"

// The steps of the newer converter. Each runs one kernel.

namespace mmd::newer_rate {

struct StillParts {
    const HwSurface &before, &now;  ///< smaller and blurred
    VectorPair moved;
    const HwSurface& history;  ///< for how long each place has stood still
    const HwSurface& parts;    ///< white where it does
    float shrunk;              ///< how much smaller the pictures are than the film
    uint32_t block;            ///< pixels to each side of what has a vector
};
Status FindStillParts(GpuDevice& device, const StillParts& step);

/// Makes vectors as they were found into those that pictures are mixed with.
struct VectorShift {
    VectorPair from, to;
    const HwSurface &statistics, &fallback, &difficult;
    uint32_t shift;
    bool judgesBlocks;
};
Status ShiftVectors(GpuDevice& device, const VectorShift& step);

/// The same where earlier vectors are known. Also decides whether they explain the film.
struct VectorCorrection {
    VectorPair from, differences, to;
    VectorPair last;
    const HwSurface& lastButOne;  ///< forward vectors
    const HwSurface &statistics, &accumulator, &sceneChange, &fallback, &difficult;
    uint32_t shift, timeShare, strength;
    uint32_t longVector, hidden;  ///< from where on vectors are long, and much is hidden
    bool judgesBlocks;
};
Status CorrectVectors(GpuDevice& device, const VectorCorrection& step);

/// `difficult` tells the blocks to judge apart from others; null: none.
Status Interpolate(GpuDevice& device, const PictureBetween& step, const HwSurface* difficult);

/// Mixes pictures without regard to motion.
Status Blend(GpuDevice& device, VideoSurface& older, VideoSurface& newer, VideoSurface& output, float share);

}  // namespace mmd::newer_rate
