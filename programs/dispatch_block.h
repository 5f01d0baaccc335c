#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace programs {

/// What each compute program is told about its dispatch: the first constants of kernels and of compute
/// shaders.
struct DispatchBlock {
    std::array<uint32_t, 3> globalSize{1, 1, 1};
    uint32_t dimensions = 1;
    std::array<uint32_t, 3> localSize{1, 1, 1};
    uint32_t unused1 = 0;
    std::array<uint32_t, 3> groups{1, 1, 1};
    std::array<uint32_t, 2> unused2{};
    uint32_t privateBytes = 0;
    std::array<uint32_t, 3> unused3{};
    uint32_t sharedBytes = 0;
    std::array<uint32_t, 2> unused4{};
    std::array<float, 4> numbers{0.0f, 0.5f, 1.0f, 2.0f};
};
static_assert(sizeof(DispatchBlock) == 96 && offsetof(DispatchBlock, privateBytes) == 52 &&
              offsetof(DispatchBlock, sharedBytes) == 68 && offsetof(DispatchBlock, numbers) == 80);

}  // namespace programs
