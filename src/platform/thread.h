#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <thread>

#include "platform/clock.h"
#include "platform/sync.h"

namespace mmd::platform {

enum class Priority { BelowNormal, Normal, Highest };

/// A thread of the operating system.
class NativeThread {
public:
    /// Runs `body` on a new thread; what it returns isn't used. Returns null if the system can't start one.
    static std::unique_ptr<NativeThread> Start(std::function<uint32_t()> body);
    /// Waits until the thread has ended, unless it was abandoned or is the one that runs this.
    ~NativeThread();
    NativeThread(const NativeThread&) = delete;
    NativeThread& operator=(const NativeThread&) = delete;

    bool IsRunning() const;
    /// Waits until the thread has ended, and everything that `body` contained was destroyed. Returns false if
    /// that takes longer than `limit`.
    bool Join(std::optional<ms> limit = {});
    /// Doesn't wait for the thread any more: it continues on its own, and keeps what `body` contains.
    void Abandon();
    /// If the system refuses, the priority doesn't change.
    void SetPriority(Priority priority);
    uint32_t Id() const;

private:
    enum class State : uint8_t { Running, Abandoned, Ended };
    /// What the object and its thread both know, whichever ends first.
    struct Progress {
        ManualResetEvent started{false};
        ManualResetEvent ended{false};
        uint32_t id = 0;
        std::atomic<State> state = State::Running;
    };

    NativeThread() = default;

    std::shared_ptr<Progress> progress_ = std::make_shared<Progress>();
    Mutex joining_;  ///< guards `thread_`, which several threads may join or abandon
    std::thread thread_;
};

}  // namespace mmd::platform
