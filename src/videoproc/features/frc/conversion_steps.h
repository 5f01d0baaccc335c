#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "kernels/library/kernel_set.h"
#include "services/status.h"
#include "videoproc/passes/kernel_launch.h"

namespace mmd {

/// The motion between two pictures: fields with a vector for each block. Those of `toOlder` lead from the
/// newer picture to the older one. The kernels that interpolate call them forward, and the others backward.
struct VectorPair {
    const HwSurface &toOlder, &toNewer;
};
inline VectorPair PairOf(const VideoSurface& toOlder, const VideoSurface& toNewer) {
    return {*toOlder.MainPlane(), *toNewer.MainPlane()};
}

/// Blurs a luma plane. `kernel` is `OlderBlur` or `NewerBlur`.
Status BlurLuma(GpuDevice& device, KernelName kernel, const HwSurface& target, const HwSurface& source);

/// How to interpolate a frame between two pictures.
struct PictureBetween {
    VideoSurface &older, &newer, &output;
    VectorPair moved;                ///< the motion between the two pictures
    const HwSurface& vectorsBefore;  ///< `toOlder` of the pair of pictures before these two
    const HwSurface& vectorsAfter;   ///< `toNewer` of the pair after these two
    const HwSurface& still;          ///< a mask of static parts
    const HwSurface& fallback;  ///< holds one number, which isn't 0 if motion doesn't explain the pictures
    float share;                ///< position between the pictures: 0 is the older one, 1 the newer one
    uint32_t block;             ///< width and height of the blocks that have vectors, in pixels
    bool hasHistory;            ///< `vectorsBefore` is valid
    bool usesStill;             ///< `still` is used
    bool drawsMarks;            ///< shows developers how each block was made
};

/// Sets the first arguments of both interpolating kernels: picture planes, four vector fields, and the mask.
void AddPictures(KernelLaunch& launch, const PictureBetween& step, compute::ChannelOrder vectorOrder,
                 compute::ChannelType vectorType);

/// Limits a developer's setting to 0 to 100. It may be negative, though it is read as unsigned.
uint32_t ToPercent(uint32_t tuned);

/// Limits by which the kernels judge whether motion is too complicated to follow. Their units aren't known.
struct MotionLimits {
    int32_t longVector;  ///< length of a vector
    int32_t hidden;      ///< how much of one picture is hidden in the other
};
/// Returns the limits for pictures of this width. `fallbackStrength`: 0 to 100, as in `VectorCorrection`.
MotionLimits FindMotionLimits(uint32_t pictureWidth, uint32_t fallbackStrength);

uint32_t CountVectorsAcross(const HwSurface& field);
/// The size of a picture over that of the area that its vectors cover. `block`: a block's width.
std::array<float, 2> ScaleOfBlocks(const HwSurface& luma, const HwSurface& field, uint32_t block);

}  // namespace mmd
