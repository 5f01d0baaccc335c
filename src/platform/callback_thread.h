#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <limits>
#include <memory>
#include <mutex>

namespace mmd::platform {

/// Something to call back, at most once at a time. Times are in ticks.
struct CallbackEntry {
    static constexpr int64_t kNever = std::numeric_limits<int64_t>::max();

    explicit CallbackEntry(std::function<void()> call) : callback(std::move(call)) {}

    const std::function<void()> callback;
    int64_t due = kNever;
    int64_t period = 0;  ///< 0: one call
};

/// The one thread that all callbacks of a kind share. It starts with the first entry and ends with the last,
/// so it leaves nothing behind that would need a destructor.
class CallbackThread {
public:
    /// Takes the entry in or changes its times. False when the thread can't be started.
    bool Arm(const std::shared_ptr<CallbackEntry>& entry, int64_t due, int64_t period = 0);
    /// Waits for the entry's running callback, except on the thread itself.
    void Remove(const CallbackEntry* entry);

    /// When the next call is due; kNever without one.
    int64_t NextDue();
    /// Makes the thread look at the clock again.
    void Wake();
    /// Waits until all that is due has been called, except on the thread itself.
    void Settle();
    /// Drops what is left and ends the thread. The last entry can't end it when it is removed in a callback.
    void End();

private:
    struct Worker;

    void Run(Worker& worker);
    template <class Condition>
    void WaitUntil(std::unique_lock<std::mutex>& lock, Condition condition);
    void FinishIfUnused(std::unique_lock<std::mutex> lock);
    void Finish(std::unique_lock<std::mutex> lock);

    std::mutex mutex_;
    Worker* worker_ = nullptr;
};

extern CallbackThread timerThread;
extern CallbackThread powerThread;
/// How often such threads have started. Tests look at it to know of others.
extern std::atomic<uint32_t> startedCallbackThreads;

}  // namespace mmd::platform
