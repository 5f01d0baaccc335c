#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

namespace sim {

inline int Mean(int a, int b) { return (a + b + 1) / 2; }

/// What changes by this much from field to field moves, with 128 for all that surely does.
inline int MotionOf(int change) { return std::min(8 * std::abs(change), 255); }

/// Where nothing moves, the neighbouring fields have a missing pixel, else it is spread from the lines beside
/// it.
inline uint8_t JoinFields(int neighbours, int spread, int motion) {
    constexpr int kMoving = 128;
    const int moving = std::min(motion, kMoving);
    return uint8_t((neighbours * (kMoving - moving) + spread * moving + kMoving / 2) / kMoving);
}

}  // namespace sim
