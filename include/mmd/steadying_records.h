#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// Steps for applications that stabilise videos themselves, with a device of `private_device::kStabilization`.
// `HostExtensionBlit::function` is the step, `samples` are its surfaces, and `data` is its record. The entry
// returns 0 for success; errors also mean that the GPU lacks the programs.

namespace mmd {

/// The steps. Surfaces are counted from the first one.
enum class SteadyingStep : uint32_t {
    Scale = 18,  ///< scales and rotates the second surface onto the first one: `SteadyingScale`
    /// Searches for the motion of blocks from the second surface to the third, which is the newer picture.
    /// The first surface gets a `SteadyingBlock` for each block, row by row. Record: `SteadyingComparison`.
    ComparePictures = 21,
    /// Converts 24 pictures a second to 60 frames. The first surface is the present picture; the second one
    /// gets the next frame. The record is a `uint32_t` that counts the five frames of two pictures from 1 to
    /// 5: a new picture comes with 1 and with 4. The device remembers the video.
    ConvertFrameRate = 29,
};

/// What `SteadyingStep::Scale` reads and writes. Rectangles are top, bottom, left and right edge.
struct SteadyingScale {
    std::array<float, 4> from{};  ///< part of the second surface, in pixels
    uint32_t reserved16 = 0;
    std::array<float, 4> to{};  ///< part of the first surface, in pixels
    uint32_t reserved36 = 0;
    float rotation = 0;  ///< 0, 90, 180 or 270 degrees
};
static_assert(sizeof(SteadyingScale) == 44 && offsetof(SteadyingScale, rotation) == 40);

/// How `SteadyingStep::ComparePictures` searches.
struct SteadyingComparison {
    uint32_t level = 0;        ///< how often both pictures are downscaled 2:1 first, from 0 to 9
    uint32_t leavesEdges = 0;  ///< 1: blocks begin half a block inside the picture
};

/// The motion of a block. Differences are sums over its pixels.
struct SteadyingBlock {
    int32_t least = 0;                ///< smallest difference that the search has found
    int32_t next = 0;                 ///< the smallest one clearly elsewhere
    int32_t most = 0;                 ///< largest difference
    int32_t isDoubtful = 0;           ///< 1: the motion isn't reliable
    std::array<int32_t, 2> vector{};  ///< motion in half pixels, horizontally and vertically
    std::array<int32_t, 2> middle{};  ///< centre of the block, in pixels
};
static_assert(sizeof(SteadyingBlock) == 32);

}  // namespace mmd
