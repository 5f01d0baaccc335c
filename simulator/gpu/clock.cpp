/*
 * Scales the steady clock to ticks, taking whole seconds separately to keep products small; a
 * repeated tick is raised by one.
 */
#include "simulator/gpu/clock.h"

#include <algorithm>
#include <chrono>

namespace sim {

uint64_t Clock::Read() {
    constexpr uint64_t kSecond = 1'000'000'000;
    const std::chrono::nanoseconds now = std::chrono::steady_clock::now().time_since_epoch();
    const auto time = static_cast<uint64_t>(now.count());
    last_ = std::max(last_ + 1, time / kSecond * hz_ + time % kSecond * hz_ / kSecond);
    return last_;
}

}  // namespace sim
