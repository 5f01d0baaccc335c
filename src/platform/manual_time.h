#pragma once

#include <chrono>
#include <cstdint>

#include "platform/clock.h"

namespace mmd::platform {

using TickDuration = std::chrono::duration<int64_t, std::ratio<1, kTicksPerSecond>>;

/// Whether a `ManualClock` exists: time then doesn't advance by waiting.
bool IsTimeManual();

}  // namespace mmd::platform
