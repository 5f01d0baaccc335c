#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace programs {

/// The first constants of each compute program: how many threads run, and in which groups.
struct DispatchBlock {
    std::array<uint32_t, 3> globalSize{1, 1, 1};  ///< threads in each dimension
    uint32_t dimensions = 1;                      ///< how many of the three are used
    std::array<uint32_t, 3> localSize{1, 1, 1};   ///< threads of a group
    uint32_t unused1 = 0;
    std::array<uint32_t, 3> groups{1, 1, 1};
    std::array<uint32_t, 2> unused2{};
    uint32_t privateBytes = 0;  ///< memory of each thread
    std::array<uint32_t, 3> unused3{};
    uint32_t sharedBytes = 0;  ///< memory that the threads of a group share
    std::array<uint32_t, 2> unused4{};
    std::array<float, 4> numbers{0.0f, 0.5f, 1.0f, 2.0f};  ///< constants that compiled programs read
};
static_assert(sizeof(DispatchBlock) == 96 && offsetof(DispatchBlock, privateBytes) == 52 &&
              offsetof(DispatchBlock, sharedBytes) == 68 && offsetof(DispatchBlock, numbers) == 80);

}  // namespace programs
