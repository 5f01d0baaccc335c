#pragma once

#include <array>
#include <cstddef>

namespace mmd {

/// Weights that tell how a pixel differs from its surroundings, row by row. They add up to 0, and their sizes
/// to 1.
inline constexpr size_t kLogFilterSide = 11;
using LogFilter = std::array<float, kLogFilterSide * kLogFilterSide>;
LogFilter BuildLogFilter(float sigma);

}  // namespace mmd
