#pragma once

#include <cstdint>

#include "platform/milliseconds.h"

namespace mmd::platform {

inline constexpr int64_t kTicksPerSecond = 10'000'000;

/// Steady time for measuring, in units of 1 / kTicksPerSecond s.
int64_t Ticks();
/// Steady time since the computer started; wraps after 49 days.
uint32_t UptimeMs();
/// Time of day, since 1970. It leaps and goes back when somebody sets it: nothing that lasts is measured by
/// it.
int64_t TimeOfDayMs();
/// No time at all: lets other threads run.
void Sleep(ms time);

/// How long somebody may still wait. The time counts in which this process could run: whatever it waits for
/// stood still as well while the computer slept.
class Timeout {
public:
    explicit Timeout(ms limit) : left_(limit.count() * (kTicksPerSecond / 1000)) {}

    bool IsOver() const { return left_ < 0; }
    void Pause(ms time);

private:
    int64_t left_;
    int64_t last_ = Ticks();
};

/// Asks `isDone` again and again, with a pause between. False when it hasn't said so in time.
template <class Condition>
bool WaitUntil(Condition&& isDone, ms limit, ms pause = ms{1}) {
    for (Timeout timeout(limit); !isDone(); timeout.Pause(pause)) {
        if (timeout.IsOver()) return false;
    }
    return true;
}

/// Time for tests. While one exists, time moves only by its functions and by sleeping, and due timers fire on
/// the way. Limits of signals and threads stay real. Afterwards time runs on from where it stood.
class ManualClock {
public:
    ManualClock();
    ~ManualClock();
    ManualClock(const ManualClock&) = delete;
    ManualClock& operator=(const ManualClock&) = delete;

    /// Returns when every timer that was due on the way has called back, each at its own time.
    void Advance(ms time);
    /// The computer sleeps: nothing runs meanwhile, and timers that were due call back afterwards. Steady
    /// time goes on as well, as it does on some systems.
    void Suspend(ms time);
    /// Somebody sets the time of day forward, or back.
    void ChangeTimeOfDay(ms by);
};

}  // namespace mmd::platform
