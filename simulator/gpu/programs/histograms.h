#pragma once

#include <cstdint>

// Sizes of the histograms that several GPU programs use: a count for each value of a byte. To compare
// pictures by regions, they are divided into 3 x 3 zones.

namespace sim {

inline constexpr uint32_t kLevels = 256, kZones = 9;

}  // namespace sim
