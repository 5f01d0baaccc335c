#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <limits>
#include <memory>
#include <mutex>

namespace mmd::platform {

/// A function to call at certain times, but never several times at once. Times are in ticks (100 ns).
struct CallbackEntry {
    static constexpr int64_t kNever = std::numeric_limits<int64_t>::max();

    explicit CallbackEntry(std::function<void()> call) : callback(std::move(call)) {}

    const std::function<void()> callback;
    int64_t due = kNever;  ///< when it's called next
    int64_t period = 0;    ///< time between calls; 0: it's called once
    bool isOver = false;   ///< it was removed, and can't be added again
};

/// A thread that makes all callbacks of a kind. It's started for the first entry and ends with the last one,
/// so that nothing needs a destructor when the process ends.
class CallbackThread {
public:
    /// Adds an entry or changes its times. Returns false if the thread can't be started, or after `Remove`.
    bool Arm(const std::shared_ptr<CallbackEntry>& entry, int64_t due, int64_t period = 0);
    /// Removes an entry, and waits until its callback has returned, except on the thread itself.
    void Remove(CallbackEntry* entry);

    /// When the next callback is due, or `kNever`.
    int64_t NextDue();
    /// Has the thread check the time, after a test has changed it.
    void Wake();
    /// Waits until all callbacks that are due have returned, except on the thread itself.
    void Settle();
    /// Removes all entries and ends the thread. That's also needed when the last entry was removed in a
    /// callback, as that can't end the thread.
    void End();

private:
    struct Worker;

    /// What the thread does: makes the callbacks that are due, and sleeps until the next one.
    void Run(Worker& worker);
    /// Waits for `condition`. The worker isn't deleted meanwhile.
    template <class Condition>
    void WaitUntil(std::unique_lock<std::mutex>& lock, Condition condition);
    /// Ends the thread if it has no entries and no other thread waits for it.
    void FinishIfUnused(std::unique_lock<std::mutex> lock);
    void Finish(std::unique_lock<std::mutex> lock);

    std::mutex mutex_;
    /// Null while there is no thread. Not a smart pointer: the global objects mustn't have destructors, which
    /// would run when the process ends.
    Worker* worker_ = nullptr;
};

extern CallbackThread timerThread;
extern CallbackThread powerThread;
/// How many such threads were ever started. Tests use it to notice them.
extern std::atomic<uint32_t> startedCallbackThreads;

}  // namespace mmd::platform
