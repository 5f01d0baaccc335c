#include "platform/timer.h"

#include <algorithm>

#include "platform/callback_thread.h"
#include "platform/manual_time.h"
#include "platform/no_throw.h"

namespace mmd::platform {

Timer::Timer(std::function<void()> callback)
    : entry_(OrNothing([&] { return std::make_shared<CallbackEntry>(std::move(callback)); })) {}

Timer::~Timer() {
    if (entry_) timerThread.Remove(entry_.get());
}

bool Timer::Start(ms due, ms period) {
    const auto ticks = [](ms time) {
        return TickDuration(std::clamp<ms>(time, ms{0}, std::chrono::years(100))).count();  // no overflow
    };
    return entry_ && timerThread.Arm(entry_, Ticks() + ticks(due), ticks(period));
}

}  // namespace mmd::platform
