#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "programs/block_search.h"

namespace mmd {

// Runs the shaders that search a picture's blocks in the picture before. Records: `SearchLevel`, the size in
// which both are compared; `BlockPredictor`, where a block's search begins; `BlockVector`, what it has found.

struct SearchPlanes {
    const HwSurface& vectors;     ///< gets a `BlockVector` for each block
    const HwSurface& now;         ///< luma of the picture whose blocks are searched
    const HwSurface& before;      ///< luma of the picture before
    const HwSurface& predictors;  ///< a `BlockPredictor` for each block, where its search begins
};
/// The 32-bit values that `SearchPlanes::vectors` has to hold. Large blocks also need one for each pixel.
constexpr size_t CountVectorWords(const programs::SearchLevel& level) {
    const size_t vectors = size_t{level.blocks} * (sizeof(programs::BlockVector) / sizeof(uint32_t));
    return level.mode == programs::kBlocks32 ? vectors + size_t{level.width} * level.height : vectors;
}
/// Makes memory for the vectors of any search in a picture with this luma.
Status MakeVectorMemory(GpuDevice& device, OwnedSurface& memory, const HwSurface& luma);
/// Searches all blocks of a level. `searchMode` is passed on to the shader.
Status SearchBlocks(GpuDevice& device, const SearchPlanes& planes, const programs::SearchLevel& level,
                    uint32_t searchMode);

/// Replaces each vector by the median around it. `vectors` has a `BlockVector` for each block, row by row.
Status SmoothVectors(VideoSurface& vectors, OwnedSurface& scratch, uint32_t across, uint32_t down);

struct BlockGrid {
    std::array<uint32_t, 2> blocks;    ///< of the level, across and down
    std::array<uint32_t, 2> reported;  ///< the coarsest level's, which shaders expect to be told
};
/// Makes the predictors for the coarsest level, on the GPU: each block begins at its own position.
/// `parameters` hold the `SearchLevel`.
Status StartPredictors(GpuDevice& device, const HwSurface& predictors, const HwSurface& parameters,
                       const BlockGrid& grid);
/// The vectors that were found in the next smaller picture, and its `SearchLevel`.
struct SmallerSearch {
    const HwSurface& vectors;
    const HwSurface& parameters;
};
/// Makes the predictors for a level from the vectors of the next smaller one.
Status PassPredictorsOn(GpuDevice& device, const HwSurface& predictors, const HwSurface& parameters,
                        const SmallerSearch& from, const BlockGrid& grid);

}  // namespace mmd
