#pragma once

#include <cstdint>

namespace mmd {

/// The 4K picture that the addressing benchmarks work on.
inline constexpr uint32_t kWidth = 3840;
inline constexpr uint32_t kHeight = 2160;

}  // namespace mmd
