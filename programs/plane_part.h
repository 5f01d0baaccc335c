#pragma once

#include <cstdint>

namespace programs {

/// The part of a plane that a compute shader works on. Those that know planes as rows of bytes find this in
/// front of all their constants.
struct PlanePart {
    uint32_t left = 0;  ///< of the source, in bytes, as all columns
    uint32_t top = 0;
    uint32_t right = 0;
    uint32_t bottom = 0;
    uint32_t toLeft = 0;  ///< where it goes
    uint32_t toTop = 0;
    uint32_t sourcePitch = 0;  ///< of planes that are bound as memory
    uint32_t targetPitch = 0;

    constexpr uint32_t Width() const { return right - left; }
    constexpr uint32_t Height() const { return bottom - top; }
};
static_assert(sizeof(PlanePart) == 32);

/// The register behind it, where a shader's own numbers begin. All of them are floats.
inline constexpr uint32_t kOwnNumbers = sizeof(PlanePart) / 16;

}  // namespace programs
