#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// How parts of a picture moved, as a search over its blocks found it.
struct BlockMotion {
    const HwSurface& vectors;
    uint32_t blocksAcross;
    const HwSurface& last;  ///< luma of the picture that they lead to
};

/// What both programs work on. The first one writes the target, what each block changed, and sums; it reads
/// the means that the second one made of the last picture's.
struct BlockPlanes {
    const HwSurface& source;
    const HwSurface& lastTarget;
    const HwSurface& lastSource;
    const HwSurface& vectors;
    const HwSurface& target;
    const HwSurface& blocks;
    const HwSurface& means;
    const HwSurface& sums;
};
/// The numbers are {the picture, its denoised forerunner, the forerunner itself, an offset}.
Status DenoiseBlocks(GpuDevice& device, const BlockPlanes& planes, uint32_t vectorsAcross,
                     const std::array<float, 4>& weights);
/// The mean of what so many blocks changed. The place for it has to hold zeros.
Status AverageBlocks(GpuDevice& device, const BlockPlanes& planes, uint32_t blockCount);

/// How much the picture counts, its denoised forerunner, and the forerunner itself.
using BlockWeights = std::array<float, 3>;
/// For a level from 0 to 1.
BlockWeights FindBlockWeights(float level);

/// Denoises against the last picture and what became of it, luma along its motion. One object for a stream.
class BlockDenoiser {
public:
    explicit BlockDenoiser(GpuDevice& device) : device_(device) {}

    /// Without motion the picture is only copied. `isRepeated`: it is the last one again, with the same
    /// motion.
    Status Denoise(VideoSurface& target, VideoSurface& source, const BlockWeights& weights,
                   const BlockMotion* motion, bool isRepeated = false);
    void Restart() { count_ = 0; }

private:
    Status MakeSurfaces(const HwSurface& luma);
    Status Run(const HwSurface& target, const HwSurface& source, const BlockWeights& weights,
               const BlockMotion& motion, bool hasLast);
    /// Against the same place of the last picture.
    Status RunChroma(const HwSurface& target, const HwSurface& source, const BlockWeights& weights,
                     bool hasLast);

    GpuDevice& device_;
    std::array<OwnedSurface, 2> pictures_;  ///< as they were shown, the newest first
    uint32_t count_ = 0;                    ///< of pictures that the newest one holds
    OwnedSurface blocks_;                   ///< how much each one changed
    OwnedSurface means_, sums_;
};

}  // namespace mmd
