#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "platform/sync.h"
#include "services/thread.h"

namespace mmd {

/// Calls back when an encode engine has finished a task. Tasks are numbers, which the owner pushes once it
/// has submitted their work. A thread of the worker's own polls for the oldest one and calls `notify` for
/// each in the order in which they were pushed. `notify` may destroy the worker.
class CompletionWorker {
public:
    /// `isDone` returns whether the engine has finished a task, `isIdle` whether it has no work at all. A
    /// task that isn't done by then was lost on its way, and `notify` is called for it, too. Without
    /// `isIdle`, the worker waits for `isDone` however long that takes.
    CompletionWorker(std::function<bool(uint64_t task)> isDone, std::function<void(uint64_t task)> notify,
                     std::function<bool()> isIdle = {})
        : work_(std::make_shared<Work>(std::move(isDone), std::move(notify), std::move(isIdle))) {}
    CompletionWorker(const CompletionWorker&) = delete;
    CompletionWorker& operator=(const CompletionWorker&) = delete;
    /// Drops the tasks that aren't done yet.
    ~CompletionWorker() { thread_.Stop(); }
    /// Ends the thread after calling `notify` for all tasks, done or not. If `notify` calls this, drops them.
    void Finish();

    /// Starts the thread. False if the system has none left.
    bool Start();
    /// Allocates the memory for one more `Push`, for callers that couldn't undo their work if that failed.
    void Reserve() { work_->Reserve(); }
    /// Adds a task, unless it is the last one in the list already, as owners may push one twice.
    void Push(uint64_t task);

private:
    /// The tasks and the thread's loop. The thread shares them: `notify` may destroy the worker.
    class Work {
    public:
        Work(std::function<bool(uint64_t)> isDone, std::function<void(uint64_t)> notify,
             std::function<bool()> isIdle)
            : isDone_(std::move(isDone)), notify_(std::move(notify)), isIdle_(std::move(isIdle)) {}

        void Reserve();
        void Push(uint64_t task);
        void NotifyAll();
        void Run(ThreadControl& control);

    private:
        std::optional<uint64_t> OldestTask();

        const std::function<bool(uint64_t)> isDone_;
        const std::function<void(uint64_t)> notify_;
        const std::function<bool()> isIdle_;
        std::atomic<uint32_t> thread_ = 0;       ///< id of the worker's thread
        std::atomic<bool> notifiesAll_ = false;  ///< the end doesn't drop tasks, but calls `notify` for them
        platform::Mutex lock_;                   ///< guards `tasks_`
        std::vector<uint64_t> tasks_;            ///< the oldest first
    };

    const std::shared_ptr<Work> work_;
    Thread thread_;
};

}  // namespace mmd
