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

/// One thread of the operating system.
class NativeThread {
public:
    /// Null when the system has no thread left.
    static std::unique_ptr<NativeThread> Start(std::function<uint32_t()> body);
    /// Waits for the thread's end, unless it was abandoned or destroys its own object.
    ~NativeThread();
    NativeThread(const NativeThread&) = delete;
    NativeThread& operator=(const NativeThread&) = delete;

    bool IsRunning() const;
    /// True: it has ended, and everything that its body held is released.
    bool Join(std::optional<ms> limit = {});
    /// For a thread that does not end in time: it goes on by itself, with what its body holds.
    void Abandon();
    /// A change that the system refuses has no effect.
    void SetPriority(Priority priority);
    uint32_t Id() const;

private:
    struct Progress {
        ManualResetEvent started{false};
        ManualResetEvent ended{false};
        uint32_t id = 0;
        std::atomic<bool> isLeft = false;  ///< by its owner or its body, whoever is first
    };

    NativeThread() = default;

    std::shared_ptr<Progress> progress_ = std::make_shared<Progress>();
    Mutex joining_;
    std::thread thread_;
};

}  // namespace mmd::platform
