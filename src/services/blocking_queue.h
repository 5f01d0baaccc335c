#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>

#include "services/pool_task.h"

namespace mmd {

class ThreadControl;

/// A queue of tasks of one kind, which run in the order in which they were added. Only one thread at a time
/// may work on them: the worker, which has the queue from `Pop` to `unlock`, or another thread that has
/// locked it.
class BlockingQueue {
public:
    /// When the worker has to be woken before it gets tasks.
    enum class WakeRule {
        NotNeeded,       ///< tasks run as soon as they are added
        Once,            ///< before the first task
        AfterEachBatch,  ///< again whenever the queue has run empty
    };

    explicit BlockingQueue(WakeRule rule) : rule_(rule), awake_(rule == WakeRule::NotNeeded) {}
    /// Destroys the tasks that are still in the queue, without running them.
    ~BlockingQueue();
    BlockingQueue(const BlockingQueue&) = delete;
    BlockingQueue& operator=(const BlockingQueue&) = delete;

    /// Adds a task. That needs no memory, so it can't fail.
    void Push(std::unique_ptr<PoolTask> task);
    /// Lets the worker get tasks. Returns false, and does nothing, if the queue is empty.
    bool Wake();
    /// Waits until the worker has finished its task. It gets no further one until each `Pause` was followed
    /// by a `Resume`.
    void Pause();
    void Resume();
    /// Waits until the queue is empty and no thread works on a task.
    void WaitUntilEmpty();

    /// Waits for a task that may run, and locks the queue for the worker. Returns null if the worker was
    /// asked to stop.
    std::unique_ptr<PoolTask> Pop(const ThreadControl& worker);
    /// Has a worker that waits in `Pop` check whether it was asked to stop.
    void Interrupt();

    /// Lock the queue for another thread, even if it isn't woken or is paused. `unlock` also ends what `Pop`
    /// has begun.
    void lock();
    void unlock();
    /// For a thread that has locked the queue: take the first task, the first one of `owner`, or the first
    /// one whose result `owner` needs. Null if there is none.
    std::unique_ptr<PoolTask> Take();
    std::unique_ptr<PoolTask> Take(const void* owner);
    std::unique_ptr<PoolTask> TakeFor(const void* owner);
    size_t CountFor(const void* owner);

private:
    template <typename Condition>
    std::unique_ptr<PoolTask> TakeIf(Condition isWanted);
    std::unique_ptr<PoolTask> Unlink(std::unique_ptr<PoolTask>& link);

    const WakeRule rule_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::unique_ptr<PoolTask> first_;
    std::unique_ptr<PoolTask>* end_ = &first_;  ///< where the next task is stored
    bool awake_;                                ///< the worker needn't be woken
    uint32_t pauses_ = 0;                       ///< `Pause` without `Resume`
    bool isLocked_ = false;                     ///< a thread has locked the queue
    uint32_t waitingThreads_ = 0;               ///< threads that wait in `lock`; they precede the worker
};

}  // namespace mmd
