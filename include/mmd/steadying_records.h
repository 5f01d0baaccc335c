#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// Steps for applications that steady films themselves, with a device of `private_device::kStabilization`
// (private_devices.h). `HostExtensionBlit::function` is the step, `samples` are its surfaces and `data` is
// its record. 0 says that it is done; errors also stand for GPUs that lack its programs.

namespace mmd {

enum class SteadyingStep : uint32_t {
    /// Scales and turns the second surface into the first one: `SteadyingScale`.
    Scale = 18,
    /// Finds where the blocks of the third surface, the newer picture, were in the second one. The first one
    /// gets a `SteadyingBlock` for each, row by row: `SteadyingComparison`.
    ComparePictures = 21,
    /// Makes a film of 24 pictures one of 60 frames. The first surface is the present picture, the second one
    /// gets the next frame. The record is a `uint32_t` that counts each five frames, which show two pictures,
    /// from 1 to 5: new pictures come with 1 and 4. The device remembers the film.
    ConvertFrameRate = 29,
};

/// Edges are top, bottom, left and right.
struct SteadyingScale {
    std::array<float, 4> from{};
    uint32_t reserved16 = 0;
    std::array<float, 4> to{};
    uint32_t reserved36 = 0;
    float rotation = 0;  ///< 0, 90, 180 or 270 degrees
};
static_assert(sizeof(SteadyingScale) == 44 && offsetof(SteadyingScale, rotation) == 40);

struct SteadyingComparison {
    uint32_t level = 0;        ///< how often the pictures are halved first, up to 9
    uint32_t leavesEdges = 0;  ///< blocks begin half a block inside the picture
};

struct SteadyingBlock {
    int32_t least = 0;  ///< difference
    int32_t next = 0;   ///< the least one of places that are clearly elsewhere
    int32_t most = 0;
    int32_t isDoubtful = 0;
    std::array<int32_t, 2> vector{};  ///< half pixels
    std::array<int32_t, 2> middle{};  ///< of the block
};
static_assert(sizeof(SteadyingBlock) == 32);

}  // namespace mmd
