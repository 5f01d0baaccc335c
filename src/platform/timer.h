#pragma once

#include <functional>
#include <memory>

#include "platform/clock.h"

namespace mmd::platform {

struct CallbackEntry;

/// Calls a function once or repeatedly, on a thread that all timers share.
class Timer {
public:
    explicit Timer(std::function<void()> callback);
    /// Waits until a running callback has returned, except in the callback itself. It isn't called any more
    /// after that.
    ~Timer();
    Timer(const Timer&) = delete;
    Timer& operator=(const Timer&) = delete;

    /// Calls the function after `due`, and then every `period` if that isn't 0. If the timer was started
    /// already, changes its times. Returns false if there is no thread for it.
    bool Start(ms due, ms period = ms{0});

private:
    std::shared_ptr<CallbackEntry> entry_;
};

}  // namespace mmd::platform
