#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// The result of a motion search: how the blocks of a picture moved since the last picture.
struct BlockMotion {
    const HwSurface& vectors;  ///< a `programs::BlockVector` for each block of 16 by 16 pixels
    uint32_t blocksAcross;
    const HwSurface& last;  ///< luma of the picture that the vectors lead to
};

/// Planes of the two GPU programs that denoise luma. `DenoiseBlocks` writes `target`, `blocks` and `sums`,
/// and reads the `means` that `AverageBlocks` has made of the last picture's `blocks`.
struct BlockPlanes {
    const HwSurface& source;
    const HwSurface& lastTarget;  ///< the last picture, denoised
    const HwSurface& lastSource;  ///< the last picture as it came
    const HwSurface& vectors;     ///< where each block was in the last picture
    const HwSurface& target;
    const HwSurface& blocks;  ///< how much each area of 64 by 8 pixels has changed by denoising
    const HwSurface& means;   ///< begins with the mean of `blocks`
    const HwSurface& sums;    ///< passed from `DenoiseBlocks` to `AverageBlocks`
};
/// Averages each block of `planes.source` with the last picture where its vector leads. `weights` are a
/// `BlockWeights` and 0.001, which the shader expects. `vectorsAcross`: twice the blocks in a row.
Status DenoiseBlocks(GpuDevice& device, const BlockPlanes& planes, uint32_t vectorsAcross,
                     const std::array<float, 4>& weights);
/// Writes the mean of the first `blockCount` of `planes.blocks` into `planes.means`, which must hold zeros.
Status AverageBlocks(GpuDevice& device, const BlockPlanes& planes, uint32_t blockCount);

/// How strongly `DenoiseBlocks` averages: the first number raises the largest difference that is noise, the
/// others the share of the last picture. With three times 1, pictures stay as they are.
using BlockWeights = std::array<float, 3>;
/// Returns the numbers for a denoising level: from three times 1 for level 0 to {5, 4, 5} for level 1.
BlockWeights FindBlockWeights(float level);

/// Denoises a stream by averaging each picture with the last: luma along its motion, chroma in place.
class BlockDenoiser {
public:
    explicit BlockDenoiser(GpuDevice& device) : device_(device) {}

    /// Denoises `source` into `target`, or copies it if `motion` is null. `isRepeated`: `source` is the last
    /// picture again.
    Status Denoise(VideoSurface& target, VideoSurface& source, const BlockWeights& weights,
                   const BlockMotion* motion, bool isRepeated = false);
    /// Begins a new stream: the next picture isn't averaged with the last one.
    void Restart() { count_ = 0; }

private:
    Status MakeSurfaces(const HwSurface& luma);
    Status DenoiseLuma(const HwSurface& target, const HwSurface& source, const BlockWeights& weights,
                       const BlockMotion& motion, bool hasLast);
    Status DenoiseChroma(const HwSurface& target, const HwSurface& source, const BlockWeights& weights,
                         bool hasLast);

    GpuDevice& device_;
    std::array<OwnedSurface, 2> pictures_;  ///< the last two pictures, denoised; the newest first
    uint32_t count_ = 0;                    ///< pictures averaged so far; 0: `pictures_` are of no use
    OwnedSurface blocks_;                   ///< as in `BlockPlanes`, like the next two
    OwnedSurface means_, sums_;
};

}  // namespace mmd
