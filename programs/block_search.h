#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// Records for the search for camera motion: blocks of a picture are searched in the picture before, first in
// downscaled copies of both, then in larger ones around the positions that were found.

namespace programs {

/// Values of `SearchLevel::mode`: the width and height of blocks, in pixels. The last two do the same.
enum BlockMode : uint32_t { kBlocks32, kBlocks16, kBlocks8, kAlsoBlocks8 };

/// One size of the pictures in which blocks are searched.
struct SearchLevel {
    uint32_t index = 0;  ///< 0: full size; each next one is smaller
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t across = 0;  ///< blocks in a row
    uint32_t down = 0;    ///< rows of blocks
    uint32_t blocks = 0;  ///< all of them
    std::array<uint32_t, 2> blockSize{32, 32};
    std::array<float, 2> scale{1, 1};     ///< full size divided by this size
    std::array<uint32_t, 2> step{};       ///< pixels from one block to the next
    std::array<uint32_t, 2> groupSize{};  ///< threads that search for a block
    uint32_t mode = kBlocks32;            ///< one of `BlockMode`, which chooses the shader
    uint32_t isCentred = 1;               ///< the first block begins half a step from the corner
    uint32_t parameter = 1;               ///< 1 for large blocks, else 0; what it means isn't known

    bool operator==(const SearchLevel&) const = default;
};
static_assert(sizeof(SearchLevel) == 68 && offsetof(SearchLevel, isCentred) == 60);

/// Where the search for a block begins.
struct BlockPredictor {
    std::array<int32_t, 2> place{};   ///< the block's upper left pixel
    std::array<int32_t, 2> vector{};  ///< expected offset in the picture before
};

/// The result for a block. Differences are sums over its pixels.
struct BlockVector {
    int32_t least = 0;                ///< difference at the best position
    int32_t next = 0;                 ///< least difference at positions that aren't next to that
    int32_t most = 0;                 ///< largest difference
    int32_t isDoubtful = 0;           ///< 1: other positions fit nearly as well
    std::array<int32_t, 2> vector{};  ///< offset of the best position, in half pixels
    std::array<int32_t, 2> middle{};  ///< centre of the block
};
static_assert(sizeof(BlockVector) == 32);

/// Registers of the search's constants, after those of the dispatch.
enum BlockSearchConstant : uint32_t {
    kLevelSize = 0,
    kSearchFrom = 6,  ///< half of the block's size, negative, and the same vertically in the next one
    kLevelScale = 8,  ///< `SearchLevel::scale`, and the same vertically in the next one
    kSearchMode = 10,
    kVectorBytes = 12,  ///< size of all `BlockVector`s
};

}  // namespace programs
