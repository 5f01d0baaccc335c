#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// How parts of a picture moved, as a search over its blocks found it.
struct BlockMotion {
    const HwSurface& vectors;
    uint32_t blocksAcross = 0;
};

/// What the program for blocks works on. It writes the target, what each block changed, and a sum.
struct BlockPlanes {
    const HwSurface& source;
    const HwSurface& lastTarget;
    const HwSurface& lastSource;
    const HwSurface& vectors;
    const HwSurface& target;
    const HwSurface& blocks;
    const HwSurface& lastSum;
    const HwSurface& sum;
};
/// The numbers are {the picture, its denoised forerunner, the forerunner itself, an offset}.
Status DenoiseBlocks(MmdDeviceBase& device, const BlockPlanes& planes, uint32_t vectorsAcross,
                     const std::array<uint32_t, 4>& weights);
/// The mean of what so many blocks changed.
Status AverageBlocks(MmdDeviceBase& device, const BlockPlanes& planes, uint32_t blockCount);

/// How much the picture counts, its denoised forerunner, and the forerunner itself.
using BlockWeights = std::array<float, 3>;
/// For a level from 0 to 1.
BlockWeights FindBlockWeights(float level);

/// Denoises luma against the last picture and what became of it. One object for a stream.
class BlockDenoiser {
public:
    explicit BlockDenoiser(MmdDeviceBase& device) : device_(device) {}

    /// Without motion the picture is only copied.
    Status Denoise(VideoSurface& target, VideoSurface& source, const BlockWeights& weights,
                   const BlockMotion* motion);
    void Restart() { isValid_ = false; }

private:
    Status Run(const HwSurface& target, const HwSurface& source, const BlockWeights& weights,
               const BlockMotion& motion);

    MmdDeviceBase& device_;
    OwnedSurface lastSource_;
    OwnedSurface lastTarget_;
    OwnedSurface blocks_;  ///< how much each one changed
    OwnedSurface sum_;     ///< their mean
    OwnedSurface lastSum_;
    bool isValid_ = false;
};

}  // namespace mmd
