#pragma once

#include <cstdint>

#include "platform/milliseconds.h"

namespace mmd::platform {

inline constexpr int64_t kTicksPerSecond = 10'000'000;

/// Steady time for measuring, in units of 1 / kTicksPerSecond s.
int64_t Ticks();
/// Steady time since the computer started; wraps after 49 days.
uint32_t UptimeMs();
/// Time of day, since 1970.
int64_t WallClockMs();
/// No time at all: lets other threads run.
void Sleep(ms time);

/// Time for tests. While one exists, time moves only by Advance and by sleeping, and due timers fire on the
/// way. Limits of waits stay real. Afterwards time runs on from where it stood.
class ManualClock {
public:
    ManualClock();
    ~ManualClock();
    ManualClock(const ManualClock&) = delete;
    ManualClock& operator=(const ManualClock&) = delete;

    /// Returns when every timer that was due on the way has called back, each at its own time.
    void Advance(ms time);
};

}  // namespace mmd::platform
