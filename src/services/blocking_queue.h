#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>

#include "services/pool_task.h"

namespace mmd {

class ThreadControl;

/// The tasks of one kind, in the order of their arrival. One thread at a time has the turn to work on them:
/// the worker for each task that it pops, or a controller for as long as it locks the queue.
class BlockingQueue {
public:
    /// When the worker must be woken before it pops tasks.
    enum class WakeRule {
        Never,
        Once,
        AfterEachBatch,  ///< again whenever the queue has run empty
    };

    explicit BlockingQueue(WakeRule rule) : rule_(rule), awake_(rule == WakeRule::Never) {}
    /// Cancels what is still queued.
    ~BlockingQueue();
    BlockingQueue(const BlockingQueue&) = delete;
    BlockingQueue& operator=(const BlockingQueue&) = delete;

    /// Needs no memory, so it can't fail.
    void Push(std::unique_ptr<PoolTask> task);
    /// False, and without effect, when nothing is queued.
    bool Wake();
    /// Waits for the end of the present turn. The worker gets no other until each pause has its `Resume`.
    void Pause();
    void Resume();
    /// Returns when nothing is queued and nobody has the turn.
    void WaitUntilEmpty();

    /// The worker's next task and the turn with it, once there is one that may run. Null when the worker is
    /// asked to stop.
    std::unique_ptr<PoolTask> Pop(const ThreadControl& worker);
    /// Makes a waiting worker notice that it was asked to stop.
    void Interrupt();

    /// A controller's turn, whether or not the queue is awake or paused. `unlock` ends the worker's turn,
    /// too.
    void lock();
    void unlock();
    /// During a turn: the first queued task, the first of `owner`, or the first that concerns him.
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
    std::unique_ptr<PoolTask>* end_ = &first_;  ///< where the next task goes
    bool awake_;
    uint32_t pauses_ = 0;
    bool inTurn_ = false;
    uint32_t waitingControllers_ = 0;  ///< they go before the worker
};

}  // namespace mmd
