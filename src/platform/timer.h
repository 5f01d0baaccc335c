#pragma once

#include <functional>
#include <memory>

#include "platform/clock.h"

namespace mmd::platform {

struct CallbackEntry;

/// Calls back on the timer thread, which all timers share: once, or again and again.
class Timer {
public:
    explicit Timer(std::function<void()> callback);
    /// No callback runs afterwards: waits for a running one, except inside the callback itself.
    ~Timer();
    Timer(const Timer&) = delete;
    Timer& operator=(const Timer&) = delete;

    /// First call after `due`, then every `period` if that isn't 0. Again: re-arms. False when the timer
    /// thread can't be started.
    bool Start(ms due, ms period = ms{0});

private:
    std::shared_ptr<CallbackEntry> entry_;
};

}  // namespace mmd::platform
