#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>

#include "platform/sync.h"
#include "platform/thread.h"

namespace mmd {

/// What a thread is told from outside. It lives as long as the thread, also when nobody waits for that any
/// more.
class ThreadControl {
public:
    void Wake() { wake_.Set(); }
    void RequestStop();

    bool IsStopRequested() const { return stopRequested_.load(std::memory_order_acquire); }
    /// For the thread itself: sleeps until the next wake. False: it is to end.
    bool WaitForWake();

private:
    std::atomic<bool> stopRequested_ = false;
    platform::ManualResetEvent wake_{false};
};

/// A thread that its owner can wake and stop. Any thread may call the operations.
class Thread {
public:
    using Body = std::function<void(ThreadControl&)>;

    Thread() = default;
    /// Stops the thread, however long that takes.
    ~Thread() { Stop(); }
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;

    /// False when there is no thread to be had. Until `Stop` another start has no effect and succeeds.
    bool Start(Body body, platform::Priority priority = platform::Priority::Normal);
    bool IsRunning() const;
    void Wake();
    void RequestStop();

    /// Asks the thread to stop and waits for its end. False when it had already ended by itself, and when the
    /// time runs out: then it goes on. It doesn't wait when the thread itself calls.
    bool Stop(std::optional<platform::ms> limit = {});
    /// For a thread that doesn't end in time: asks it once more and forgets it. What its body uses must live
    /// on.
    void Terminate();

private:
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
