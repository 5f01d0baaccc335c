#pragma once

#include <cstdint>

#include "platform/milliseconds.h"

namespace mmd::platform {

/// Ticks, of 100 ns, are the unit of all times that are measured.
inline constexpr int64_t kTicksPerSecond = 10'000'000;

/// Steady time, for measuring.
int64_t Ticks();
/// Steady time since the computer was started, in ms. It starts from 0 again after 49 days.
uint32_t UptimeMs();
/// Time of day since 1970. It jumps when the clock is set, so don't measure with it.
int64_t TimeOfDayMs();
/// Sleeps. If `time` is 0, just lets other threads run.
void Sleep(ms time);

/// Time that is left for waiting. Only time counts in which the process could run: while the computer is
/// suspended, what it waits for can't happen either.
class Timeout {
public:
    explicit Timeout(ms limit) : left_(limit.count() * (kTicksPerSecond / 1000)) {}

    bool IsOver() const { return left_ < 0; }
    /// Sleeps for `time`, and counts it.
    void Pause(ms time);

private:
    int64_t left_;            ///< ticks
    int64_t last_ = Ticks();  ///< when the last pause ended
};

/// Calls `isDone` until it returns true, with a pause after each call. Returns false if that takes longer
/// than `limit`.
template <class Condition>
bool WaitUntil(Condition&& isDone, ms limit, ms pause = ms{1}) {
    for (Timeout timeout(limit); !isDone(); timeout.Pause(pause)) {
        if (timeout.IsOver()) return false;
    }
    return true;
}

/// Controls the time in tests. As long as one exists, time only advances by these functions and by sleeping,
/// and timers that become due are called. Limits for waiting on events and threads remain real time. After
/// that, time continues from where it was.
class ManualClock {
public:
    ManualClock();
    ~ManualClock();
    ManualClock(const ManualClock&) = delete;
    ManualClock& operator=(const ManualClock&) = delete;

    /// Advances the time. Returns when all timers that were due have been called, each at its own time.
    void Advance(ms time);
    /// Suspends the computer: nothing runs meanwhile, and timers that are due are called afterwards. Steady
    /// time advances, too, as it does on some systems.
    void Suspend(ms time);
    /// Sets the time of day forward or back.
    void ChangeTimeOfDay(ms by);
};

}  // namespace mmd::platform
