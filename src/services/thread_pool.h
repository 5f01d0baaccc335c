#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "services/pool_task.h"

namespace mmd {

/// Kinds of background work. The pool has a queue and a worker thread for each.
enum class WorkerKind : uint32_t {
    Events,              ///< events of the host; has to be woken
    Power,               ///< requests for power and of `QualityManager`; each task has its own thread
    Dx11,                ///< work of the Direct3D 11 front end; each task has its own thread
    TraceDumps,          ///< thread traces that are saved in the background
    CapabilityRequests,  ///< runs with low priority, after it was woken for the first time
};
inline constexpr uint32_t kWorkerKindCount = 5;

/// An adapter's background workers. A worker's thread starts with the first task of its kind or, if the kind
/// has to be woken, when it's first woken. A task mustn't wait for others of its own kind. Each has one
/// owner, but all owners may need its result (`PoolTask`).
class ThreadPool {
public:
    ThreadPool();
    /// Waits for running tasks, and cancels those in the queues.
    ~ThreadPool();

    void Push(WorkerKind kind, std::unique_ptr<PoolTask> task);
    /// Adds a task and waits until its kind has no more tasks, for callers that need the result.
    void PushAndWait(WorkerKind kind, std::unique_ptr<PoolTask> task);
    /// Has the tasks in the queue run, if their kind has to be woken.
    void Wake(WorkerKind kind);
    /// Has the tasks in the queue run, and waits until there are none left.
    void WaitIdle(WorkerKind kind);

    /// `Pause` waits for the running task, and starts no other until `Resume`, which also wakes the worker.
    /// If there were several pauses, each needs its own `Resume`.
    void Pause(WorkerKind kind);
    void Resume(WorkerKind kind);

    /// Cancel the tasks of `owner`, or all. When they return, none of these tasks is running.
    void Purge(WorkerKind kind, const void* owner);
    void PurgeAll(WorkerKind kind);
    /// Runs those tasks of the queue now whose results `owner` needs, in their order, even if the kind is
    /// paused. The others remain in the queue.
    void Flush(WorkerKind kind, const void* owner);
    /// Counts the queued tasks whose results `owner` needs.
    size_t CountFor(WorkerKind kind, const void* owner);
    /// Moves the tasks of `owner` to another kind, so that they run sooner, or no longer at the same time.
    void MoveTasks(WorkerKind from, WorkerKind to, const void* owner);

private:
    class Worker;

    Worker& WorkerOf(WorkerKind kind) { return *workers_[static_cast<uint32_t>(kind)]; }

    std::array<std::unique_ptr<Worker>, kWorkerKindCount> workers_;
};

}  // namespace mmd
