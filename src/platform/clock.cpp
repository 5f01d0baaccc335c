#include "platform/clock.h"

#include <thread>

namespace mmd::platform {

namespace {

using TickDuration = std::chrono::duration<int64_t, std::ratio<1, kTicksPerSecond>>;

}  // namespace

int64_t Ticks() {
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::duration_cast<TickDuration>(now).count();
}

uint32_t UptimeMs() { return static_cast<uint32_t>(Ticks() / (kTicksPerSecond / 1000)); }

int64_t WallClockMs() {
    return std::chrono::duration_cast<ms>(std::chrono::system_clock::now().time_since_epoch()).count();
}

void Sleep(ms time) {
    if (time <= ms{0}) {
        std::this_thread::yield();
    } else {
        std::this_thread::sleep_for(time);
    }
}

}  // namespace mmd::platform
