#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "kernels/library/kernel_set.h"
#include "services/status.h"
#include "videoproc/passes/kernel_launch.h"

// What the steps of both converters have in common.

namespace mmd {

/// Where blocks of the newer of two pictures were in the older one, and the other way.
struct VectorPair {
    const HwSurface &forward, &backward;
};
inline VectorPair PairOf(const VideoSurface& forward, const VideoSurface& backward) {
    return {*forward.MainPlane(), *backward.MainPlane()};
}

/// Each converter has a kernel of its own for this.
Status BlurFilm(GpuDevice& device, KernelName kernel, const HwSurface& target, const HwSurface& source);

/// Makes a picture out of those before and after it.
struct PictureBetween {
    VideoSurface &older, &newer, &output;
    VectorPair moved;
    const HwSurface &before, &after;  ///< forward vectors of the pair before, backward ones of the next
    const HwSurface &still, &fallback;
    float share;  ///< of the newer picture
    uint32_t block;
    bool hasHistory, usesStill, drawsMarks;
};

/// Both kernels take these first: the pictures, where their blocks have gone, as each of them reads vectors,
/// and what stands still.
void AddPictures(KernelLaunch& launch, const PictureBetween& step, compute::ChannelOrder vectorOrder,
                 compute::ChannelType vectorType);

/// What a tool has set, which may be less than nothing.
uint32_t ToPercent(uint32_t tuned);

/// From where on vectors are long, and much of a picture is hidden.
struct MotionLimits {
    int32_t longVector;
    int32_t hidden;
};
/// `strength` is from 0 to 100.
MotionLimits FindMotionLimits(uint32_t filmWidth, uint32_t strength);

uint32_t CountVectorsAcross(const HwSurface& field);
/// How far the elements of a picture reach beyond the blocks that have vectors, across and down.
std::array<float, 2> ScaleOfBlocks(const HwSurface& luma, const HwSurface& field, uint32_t block);

}  // namespace mmd
