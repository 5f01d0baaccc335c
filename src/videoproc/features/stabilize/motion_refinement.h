#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "programs/block_search.h"

namespace mmd {

/// How vectors are refined to half pixels, by comparing blocks with interpolated pictures.
struct RefinementSettings {
    /// Which interpolated picture developers see: the one half a pixel to the right, below, or both.
    enum class View : uint32_t { None, Right, Lower, Diagonal };

    bool isOn = false;
    // Whether each of the three passes runs: developers can leave them out.
    bool makesHalves = true;
    bool makesDiagonal = true;
    bool movesVectors = true;
    uint32_t margin = 32;  ///< by how much the difference at a half pixel has to be smaller
    View view{};
};

/// Writes two pictures into `target`, which is twice as high as `luma`: luma interpolated half a pixel to the
/// right, and below that luma interpolated half a pixel down.
Status MakeHalfPixels(GpuDevice& device, const HwSurface& target, const HwSurface& luma);
/// Interpolates luma half a pixel to the right and down at once, from the result of `MakeHalfPixels`.
Status MakeDiagonalPixels(GpuDevice& device, const HwSurface& target, const HwSurface& halves);
struct HalfPixelPlanes {
    const HwSurface& vectors;   ///< a `BlockVector` for each block, which is refined in place
    const HwSurface& now;       ///< luma of the picture
    const HwSurface& before;    ///< luma of the picture before
    const HwSurface& halves;    ///< that from `MakeHalfPixels`
    const HwSurface& diagonal;  ///< that from `MakeDiagonalPixels`
};
/// Moves vectors by half a pixel where that is better by more than `margin`. `groupSize`: told to shaders.
Status MoveToHalfPixels(GpuDevice& device, const HalfPixelPlanes& planes,
                        const std::array<uint32_t, 2>& blocks, const std::array<uint32_t, 2>& groupSize,
                        uint32_t margin);

/// Refines the vectors of a full-size search to half pixels.
class MotionRefinement {
public:
    explicit MotionRefinement(GpuDevice& device) : device_(device) {}

    Status Run(const HwSurface& vectors, const HwSurface& now, const HwSurface& before,
               const programs::SearchLevel& level, const RefinementSettings& settings);

    /// Replaces a picture by one of the interpolated ones, for developers.
    Status ShowIn(const HwSurface& picture, RefinementSettings::View view) const;

private:
    GpuDevice& device_;
    OwnedSurface halves_;    ///< from `MakeHalfPixels`
    OwnedSurface diagonal_;  ///< from `MakeDiagonalPixels`
};

struct BlockViewSettings {
    bool isOn = false;
    /// 0: draws nothing; 2, 4: the blocks on grey; others: on the video's colours. Shaders may know more.
    uint32_t mode = 2;
    uint32_t doubtful = 25;  ///< cost, in steps of 32, from which on a block counts as doubtful
    uint32_t lost = 40;      ///< the same for blocks that count as lost
};

/// Shows developers which blocks of a small picture were found in the one before.
class BlockView {
public:
    explicit BlockView(GpuDevice& device) : device_(device) {}

    /// Draws a small picture with its blocks over the whole target.
    Status Draw(VideoSurface& target, const HwSurface& picture, const HwSurface& vectors,
                const programs::SearchLevel& level, const BlockViewSettings& settings);

private:
    GpuDevice& device_;
    OwnedSurface drawn_;  ///< the small picture with its blocks
};

}  // namespace mmd
