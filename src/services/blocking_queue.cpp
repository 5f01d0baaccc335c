// `mutex_` only guards the members. `isLocked_` says that a thread works on tasks: another one that finds it
// set waits for `changed_`.

#include "services/blocking_queue.h"

#include <utility>

#include "services/thread.h"

namespace mmd {

BlockingQueue::~BlockingQueue() {
    while (first_) Unlink(first_);
}

void BlockingQueue::Push(std::unique_ptr<PoolTask> task) {
    if (!task) return;
    const std::scoped_lock lock(mutex_);
    const bool wasEmpty = !first_;
    *end_ = std::move(task);
    end_ = &(*end_)->next_;
    if (wasEmpty) changed_.notify_all();
}

bool BlockingQueue::Wake() {
    const std::scoped_lock lock(mutex_);
    if (!first_) return false;
    awake_ = true;
    changed_.notify_all();
    return true;
}

void BlockingQueue::Pause() {
    std::unique_lock lock(mutex_);
    ++pauses_;
    changed_.wait(lock, [this] { return !isLocked_; });
}

void BlockingQueue::Resume() {
    const std::scoped_lock lock(mutex_);
    if (pauses_ > 0) --pauses_;
    changed_.notify_all();
}

void BlockingQueue::WaitUntilEmpty() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return !first_ && !isLocked_; });
}

/// Waits until the queue may run and isn't locked, and returns its first task.
std::unique_ptr<PoolTask> BlockingQueue::Pop(const ThreadControl& worker) {
    std::unique_lock lock(mutex_);
    const auto mayRun = [this] {
        return first_ && awake_ && pauses_ == 0 && !isLocked_ && waitingThreads_ == 0;
    };
    changed_.wait(lock, [&] { return worker.IsStopRequested() || mayRun(); });
    if (worker.IsStopRequested()) return nullptr;
    isLocked_ = true;
    return Unlink(first_);
}

void BlockingQueue::Interrupt() {
    const std::scoped_lock lock(mutex_);
    changed_.notify_all();
}

/// Waits for the thread that has locked the queue. The worker gets no task meanwhile.
void BlockingQueue::lock() {
    std::unique_lock lock(mutex_);
    ++waitingThreads_;
    changed_.wait(lock, [this] { return !isLocked_; });
    --waitingThreads_;
    isLocked_ = true;
}

/// Ends a thread's work on the queue. An empty queue may need to be woken again.
void BlockingQueue::unlock() {
    const std::scoped_lock lock(mutex_);
    isLocked_ = false;
    if (!first_ && rule_ == WakeRule::AfterEachBatch) awake_ = false;
    changed_.notify_all();
}

std::unique_ptr<PoolTask> BlockingQueue::Take() {
    const std::scoped_lock lock(mutex_);
    return Unlink(first_);
}

/// Takes the first task for which `isWanted` is true.
template <typename Condition>
std::unique_ptr<PoolTask> BlockingQueue::TakeIf(Condition isWanted) {
    const std::scoped_lock lock(mutex_);
    std::unique_ptr<PoolTask>* link = &first_;
    while (*link && !isWanted(**link)) link = &(*link)->next_;
    return Unlink(*link);
}

std::unique_ptr<PoolTask> BlockingQueue::Take(const void* owner) {
    return TakeIf([owner](const PoolTask& task) { return task.Owner() == owner; });
}

std::unique_ptr<PoolTask> BlockingQueue::TakeFor(const void* owner) {
    return TakeIf([owner](const PoolTask& task) { return task.Concerns(owner); });
}

size_t BlockingQueue::CountFor(const void* owner) {
    const std::scoped_lock lock(mutex_);
    size_t count = 0;
    for (const PoolTask* task = first_.get(); task; task = task->next_.get()) count += task->Concerns(owner);
    return count;
}

/// Removes the task that `link` points to from the queue.
std::unique_ptr<PoolTask> BlockingQueue::Unlink(std::unique_ptr<PoolTask>& link) {
    std::unique_ptr<PoolTask> task = std::move(link);
    if (!task) return nullptr;
    link = std::move(task->next_);
    if (!link) end_ = &link;
    return task;
}

}  // namespace mmd
