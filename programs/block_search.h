#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace programs {

/// One of the pictures in which the search for a camera's motion looks, each smaller than the one before.
struct SearchLevel {
    uint32_t index = 0;  ///< 0 has the picture's full size
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t across = 0;  ///< blocks
    uint32_t down = 0;
    uint32_t blocks = 0;
    std::array<uint32_t, 2> blockSize{32, 32};
    std::array<float, 2> scale{1, 1};     ///< the full size by this one
    std::array<uint32_t, 2> step{};       ///< from one block to the next
    std::array<uint32_t, 2> groupSize{};  ///< of the threads that search for a block
    uint32_t mode = 0;
    uint32_t isCentred = 1;  ///< the first block lies half a step in
    uint32_t parameter = 1;

    bool operator==(const SearchLevel&) const = default;
};
static_assert(sizeof(SearchLevel) == 68 && offsetof(SearchLevel, isCentred) == 60);

/// Where the search for a block begins.
struct BlockPredictor {
    std::array<int32_t, 2> place{};   ///< its first pixel
    std::array<int32_t, 2> vector{};  ///< how far away it is expected in the picture before
};

/// What a search has found.
struct BlockVector {
    int32_t least = 0;  ///< difference
    int32_t next = 0;   ///< the least one of places that are clearly elsewhere
    int32_t most = 0;
    int32_t isDoubtful = 0;
    std::array<int32_t, 2> vector{};  ///< half pixels
    std::array<int32_t, 2> middle{};  ///< of the block
};
static_assert(sizeof(BlockVector) == 32);

/// Constants of the search, behind those of the dispatch.
enum BlockSearchConstant : uint32_t {
    kLevelSize = 0,
    kSearchFrom = 6,  // and the next one: half a block back
    kLevelScale = 8,  // and the next one
    kSearchMode = 10,
    kVectorBytes = 12,
};

}  // namespace programs
