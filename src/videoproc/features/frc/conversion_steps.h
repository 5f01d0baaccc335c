#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "kernels/library/kernel_set.h"
#include "services/status.h"
#include "videoproc/passes/kernel_launch.h"

// What the kernels of both frame rate converters have in common.

namespace mmd {

/// The motion between two pictures. Forward vectors lead from blocks of the newer picture to the older one,
/// backward vectors the other way.
struct VectorPair {
    const HwSurface &forward, &backward;
};
inline VectorPair PairOf(const VideoSurface& forward, const VideoSurface& backward) {
    return {*forward.MainPlane(), *backward.MainPlane()};
}

/// Blurs luma. `kernel` is `OlderBlur` or `NewerBlur`.
Status BlurFilm(GpuDevice& device, KernelName kernel, const HwSurface& target, const HwSurface& source);

/// How to interpolate a frame between two pictures.
struct PictureBetween {
    VideoSurface &older, &newer, &output;
    VectorPair moved;                 ///< between the two pictures
    const HwSurface &before, &after;  ///< forward vectors of the pair before, backward ones of the next pair
    /// A mask of static parts, and a value that isn't 0 where motion doesn't explain the pictures.
    const HwSurface &still, &fallback;
    float share;     ///< position between the pictures, from 0 for the older to 1 for the newer one
    uint32_t block;  ///< pixels to each side of the blocks that have vectors
    /// `before` is valid; `still` is used; marks show developers how each block was made.
    bool hasHistory, usesStill, drawsMarks;
};

/// Sets the first arguments of both kernels that interpolate: the planes of the pictures, four vector fields
/// and the mask. The kernels read vectors in different formats.
void AddPictures(KernelLaunch& launch, const PictureBetween& step, compute::ChannelOrder vectorOrder,
                 compute::ChannelType vectorType);

/// Limits a setting to 0 to 100. A tool may have set a negative number.
uint32_t ToPercent(uint32_t tuned);

/// What the kernels take for complicated motion: the length of a vector from which on it is long, and how
/// much of a picture may be hidden in the other one.
struct MotionLimits {
    int32_t longVector;
    int32_t hidden;
};
/// Returns the limits for the width of a picture. `strength` is 0 to 100.
MotionLimits FindMotionLimits(uint32_t filmWidth, uint32_t strength);

uint32_t CountVectorsAcross(const HwSurface& field);
/// The size of a picture in relation to the area that its vectors cover, across and down. `block` is as in
/// `PictureBetween`.
std::array<float, 2> ScaleOfBlocks(const HwSurface& luma, const HwSurface& field, uint32_t block);

}  // namespace mmd
