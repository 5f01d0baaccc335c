#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "kernels/library/kernel_set.h"
#include "services/status.h"
#include "videoproc/passes/kernel_launch.h"

// What the kernels of both frame rate converters have in common.

namespace mmd {

/// The motion between two pictures, with a vector for each block. `forward` ones lead from the newer picture
/// to the older one, `backward` ones from the older to the newer one.
struct VectorPair {
    const HwSurface &forward, &backward;
};
inline VectorPair PairOf(const VideoSurface& forward, const VideoSurface& backward) {
    return {*forward.MainPlane(), *backward.MainPlane()};
}

/// Blurs a luma plane. `kernel` is `OlderBlur` or `NewerBlur`.
Status BlurLuma(GpuDevice& device, KernelName kernel, const HwSurface& target, const HwSurface& source);

/// How to interpolate a frame between two pictures.
struct PictureBetween {
    VideoSurface &older, &newer, &output;
    VectorPair moved;                 ///< between the two pictures
    const HwSurface &before, &after;  ///< forward vectors of the pair before, backward ones of the next pair
    /// A mask of static parts, and a number that isn't 0 if motion doesn't explain the pictures.
    const HwSurface &still, &fallback;
    float share;     ///< position between the pictures, from 0 for the older to 1 for the newer one
    uint32_t block;  ///< pixels to each side of the blocks that have vectors
    /// In order: `before` is valid; the mask `still` is used; developers see marks for how blocks are made.
    bool hasHistory, usesStill, drawsMarks;
};

/// Sets the first arguments of both interpolating kernels: picture planes, four vector fields, and the mask.
void AddPictures(KernelLaunch& launch, const PictureBetween& step, compute::ChannelOrder vectorOrder,
                 compute::ChannelType vectorType);

/// Limits a developer's setting to 0 to 100. It may be negative, though it is read as unsigned.
uint32_t ToPercent(uint32_t tuned);

/// Limits by which the kernels judge whether motion is too complicated to follow.
struct MotionLimits {
    int32_t longVector;  ///< length of a vector
    int32_t hidden;      ///< how much of one picture is hidden in the other
};
/// Returns the limits for pictures of this width. `strength` is the user's, 0 to 100.
MotionLimits FindMotionLimits(uint32_t pictureWidth, uint32_t strength);

uint32_t CountVectorsAcross(const HwSurface& field);
/// The size of a picture over that of the area that its vectors cover. `block`: a block's width.
std::array<float, 2> ScaleOfBlocks(const HwSurface& luma, const HwSurface& field, uint32_t block);

}  // namespace mmd
