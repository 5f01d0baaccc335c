#pragma once

#include <cstdint>

namespace mmd {

/// The size of the picture in the addressing benchmarks: 4K.
inline constexpr uint32_t kWidth = 3840;
inline constexpr uint32_t kHeight = 2160;

}  // namespace mmd
