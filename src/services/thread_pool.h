#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "services/pool_task.h"

namespace mmd {

/// The pool has one queue and one worker for each kind of work.
enum class WorkerKind : uint32_t {
    Events,              ///< queued host events; run when woken
    Power,               ///< power queue and capability engine; each task on a thread of its own
    Dx11,                ///< Direct3D 11 front end; each task on a thread of its own
    TraceDumps,          ///< asynchronous thread-trace dumps
    CapabilityRequests,  ///< below normal priority; run from the first wake on
};
inline constexpr uint32_t kWorkerKindCount = 5;

/// An adapter's background workers. A worker starts with the first task of its kind, or, for the kinds that
/// wait to be woken, with the first wake. A task must not wait for its own kind.
class ThreadPool {
public:
    ThreadPool();
    /// Waits for the running tasks and cancels the queued ones.
    ~ThreadPool();

    void Push(WorkerKind kind, std::unique_ptr<PoolTask> task);
    /// For callers who can't go on without the task's result.
    void PushAndWait(WorkerKind kind, std::unique_ptr<PoolTask> task);
    /// Lets the queued tasks of a kind that waits to be woken run.
    void Wake(WorkerKind kind);
    /// Lets the queued tasks run and returns when none of them is left.
    void WaitIdle(WorkerKind kind);

    /// Waits for the running task and starts no other until `Resume`, which also wakes the worker. Pauses may
    /// overlap: the last one's end counts.
    void Pause(WorkerKind kind);
    void Resume(WorkerKind kind);

    /// Cancels the queued tasks of `owner`, or all of them. When it returns, none of them runs any more.
    void Purge(WorkerKind kind, const void* owner);
    void PurgeAll(WorkerKind kind);
    /// Runs the queued tasks that concern `owner` now, in their order and even while the kind is paused. The
    /// others stay queued.
    void Flush(WorkerKind kind, const void* owner);
    /// For owners whose tasks should run sooner, or no longer side by side.
    void MoveTasks(WorkerKind from, WorkerKind to, const void* owner);

private:
    class Worker;

    Worker& WorkerOf(WorkerKind kind) { return *workers_[static_cast<uint32_t>(kind)]; }

    std::array<std::unique_ptr<Worker>, kWorkerKindCount> workers_;
};

}  // namespace mmd
