#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>

#include "platform/sync.h"
#include "platform/thread.h"

namespace mmd {

/// What other threads tell a thread: to wake up, or to stop. It lives as long as the thread, even if its
/// owner no longer waits for its end.
class ThreadControl {
public:
    void Wake() { wake_.Set(); }
    void RequestStop();

    bool IsStopRequested() const { return stopRequested_.load(std::memory_order_acquire); }
    /// Called by the thread itself: sleeps until it's woken. Returns false if it should end.
    bool WaitForWake();

private:
    std::atomic<bool> stopRequested_ = false;
    platform::ManualResetEvent wake_{false};
};

/// A thread that its owner can wake and stop. Any thread may call the functions.
class Thread {
public:
    using Body = std::function<void(ThreadControl&)>;

    Thread() = default;
    /// Stops the thread, and waits as long as that takes.
    ~Thread() { Stop(); }
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;

    /// Starts the thread, which runs `body`. Returns false if the system refuses. If it was started already
    /// and not stopped, returns true and does nothing.
    bool Start(Body body, platform::Priority priority = platform::Priority::Normal);
    bool IsRunning() const;
    void Wake();
    /// Asks the thread to stop, and doesn't wait. `Stop` or the destructor still have to.
    void RequestStop();

    /// Asks the thread to stop, and waits for its end. Returns false if it had already ended on its own, or
    /// if it doesn't end within `limit`; then it continues. If the thread itself calls this, it doesn't wait.
    bool Stop(std::optional<platform::ms> limit = {});
    /// Asks the thread to stop, and gives it up, for one that hasn't ended within the limit of `Stop`. The
    /// destructor doesn't wait for it, and `Start` can start another. What its `body` uses must remain valid.
    void Terminate();

private:
    /// A started thread. Calls of several threads share it until the last one is done.
    struct Running {
        std::shared_ptr<ThreadControl> control = std::make_shared<ThreadControl>();
        std::unique_ptr<platform::NativeThread> native{};
    };

    std::shared_ptr<Running> Current() const;
    void Forget(const std::shared_ptr<Running>& running);

    mutable platform::Mutex lock_;
    std::shared_ptr<Running> running_;
};

}  // namespace mmd
