#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "programs/block_search.h"
#include "services/status.h"

namespace mmd {

/// Where the search looks, and what goes in and out.
struct SearchPlanes {
    const HwSurface& vectors;
    const HwSurface& now;
    const HwSurface& before;
    const HwSurface& predictors;
};
/// How many words the memory for vectors has to hold: a search for large blocks also needs one for each
/// pixel.
constexpr size_t CountVectorWords(const programs::SearchLevel& level) {
    const size_t vectors = size_t{level.blocks} * (sizeof(programs::BlockVector) / sizeof(uint32_t));
    return level.mode == 0 ? vectors + size_t{level.width} * level.height : vectors;
}
/// Memory for all that a search can find in such a picture, whatever its blocks. For those who bring their
/// own search.
Status MakeVectorMemory(GpuDevice& device, OwnedSurface& memory, const HwSurface& luma);
/// `mode` reaches only the program.
Status SearchBlocks(GpuDevice& device, const SearchPlanes& planes, const programs::SearchLevel& level,
                    uint32_t mode);

/// Single vectors that fit none of their neighbours go. There are 32 bytes for each block, row by row.
Status SmoothVectors(VideoSurface& vectors, OwnedSurface& scratch, uint32_t across, uint32_t down);

// Where blocks lie, and where a smaller picture says that they come from. Parameters hold the level.

struct BlockGrid {
    std::array<uint32_t, 2> blocks;
    std::array<uint32_t, 2> told;  ///< of the picture where the search begins, also for larger ones
};
Status StartPredictors(GpuDevice& device, const HwSurface& predictors, const HwSurface& parameters,
                       const BlockGrid& grid);
struct SmallerSearch {
    const HwSurface& vectors;
    const HwSurface& parameters;
};
Status PassPredictorsOn(GpuDevice& device, const HwSurface& predictors, const HwSurface& parameters,
                        const SmallerSearch& from, const BlockGrid& grid);

}  // namespace mmd
