#include "platform/clock.h"

#include <algorithm>
#include <atomic>
#include <thread>

#include "platform/callback_thread.h"
#include "platform/manual_time.h"

namespace mmd::platform {

namespace {

constexpr int64_t kTicksPerMs = kTicksPerSecond / 1000;

constinit std::atomic<int64_t> manualNow = 0;   // in ticks; 0: time is real
constinit std::atomic<int64_t> manualDate = 0;  // time of day at tick 0, if time isn't real
constinit std::atomic<int64_t> lead = 0;        // by how much manual clocks were ahead of real time

/// A standard clock's time in ticks.
template <class Clock>
int64_t TicksOf() {
    return std::chrono::duration_cast<TickDuration>(Clock::now().time_since_epoch()).count();
}

}  // namespace

int64_t Ticks() {
    const int64_t manual = manualNow.load();
    return manual != 0 ? manual : TicksOf<std::chrono::steady_clock>() + lead.load();
}

uint32_t UptimeMs() { return static_cast<uint32_t>(Ticks() / kTicksPerMs); }

int64_t TimeOfDayMs() {
    const int64_t manual = manualNow.load();
    const int64_t now =
        manual != 0 ? manual + manualDate.load() : TicksOf<std::chrono::system_clock>() + lead.load();
    return now / kTicksPerMs;
}

/// Sleeps or, with a manual clock, advances the time.
void Sleep(ms time) {
    if (time <= ms{0}) {
        std::this_thread::yield();
    } else if (IsTimeManual()) {
        manualNow.fetch_add(TickDuration(time).count());
        timerThread.Wake();
        // The caller may be polling for another thread's result, which needs some real time.
        std::this_thread::sleep_for(std::chrono::microseconds(50));
    } else {
        std::this_thread::sleep_for(time);
    }
}

/// Sleeps for `time`, and subtracts it from what is left. If the computer was suspended meanwhile, only the
/// usual time counts.
void Timeout::Pause(ms time) {
    // However busy the computer is, a thread gets its turn within this time. A longer gap means that the
    // computer was suspended.
    constexpr int64_t kLongestTurn = kTicksPerSecond / 10;
    Sleep(time);
    const int64_t now = Ticks();
    left_ -= std::min(now - last_, TickDuration(time).count() + kLongestTurn);
    last_ = now;
}

bool IsTimeManual() { return manualNow.load() != 0; }

ManualClock::ManualClock() {
    manualDate = TicksOf<std::chrono::system_clock>() - TicksOf<std::chrono::steady_clock>();
    manualNow = Ticks();
}

ManualClock::~ManualClock() {
    lead = manualNow - TicksOf<std::chrono::steady_clock>();  // so that `Ticks` continues without a jump
    manualNow = 0;
    timerThread.Wake();
}

void ManualClock::Suspend(ms time) {
    manualNow += TickDuration(time).count();
    timerThread.Wake();
}

void ManualClock::ChangeTimeOfDay(ms by) { manualDate += TickDuration(by).count(); }

/// Advances from one timer to the next.
void ManualClock::Advance(ms time) {
    const int64_t target = Ticks() + TickDuration(time).count();
    int64_t now = 0;
    do {
        now = std::clamp(timerThread.NextDue(), Ticks(), target);
        manualNow = now;
        timerThread.Settle();
    } while (now < target);
}

}  // namespace mmd::platform
