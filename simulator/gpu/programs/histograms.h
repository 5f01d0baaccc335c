#pragma once

#include <cstdint>

// What the histograms of GPU programs have in common: a count for each value of a byte, and pictures counted
// in three by three zones where parts of them are compared.

namespace sim {

inline constexpr uint32_t kLevels = 256, kZones = 9;

}  // namespace sim
