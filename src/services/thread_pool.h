#pragma once

#include <array>
#include <cstdint>
#include <memory>

namespace mmd {

/// The pool has one queue and one worker for each kind of work.
enum class WorkerKind : uint32_t {
    Events,              ///< queued host events; runs only when woken
    Power,               ///< power queue and capability engine; each task on a thread of its own
    Dx11,                ///< Direct3D 11 front end; each task on a thread of its own
    TraceDumps,          ///< asynchronous thread-trace dumps
    CapabilityRequests,  ///< below normal priority; runs only when woken
};
inline constexpr uint32_t kWorkerKindCount = 5;

/// A piece of work for the pool. A task that is cancelled is destroyed without having run.
class PoolTask {
public:
    /// `owner` is how a device finds its own tasks among the queued ones; it is never followed.
    explicit PoolTask(const void* owner) : owner_(owner) {}
    PoolTask(const PoolTask&) = delete;
    PoolTask& operator=(const PoolTask&) = delete;
    virtual ~PoolTask() = default;

    virtual void Run() = 0;
    const void* Owner() const { return owner_; }

private:
    const void* owner_;
};

/// An adapter's background workers. A worker starts with the first push of its kind, or, for the kinds that
/// wait to be woken, with the first wake.
class ThreadPool {
public:
    ThreadPool();
    /// Cancels what is still queued and ends the workers.
    ~ThreadPool();

    /// False, and `task` is gone, when the queue could not grow.
    bool Push(WorkerKind kind, std::unique_ptr<PoolTask> task);
    void PushAndWait(WorkerKind kind, std::unique_ptr<PoolTask> task);
    /// Lets the tasks of a kind that waits to be woken run.
    void Wake(WorkerKind kind);
    /// Returns when nothing of this kind is queued or running.
    void WaitIdle(WorkerKind kind);

    /// Waits for the running task and starts no other until `Resume`.
    void Pause(WorkerKind kind);
    void Resume(WorkerKind kind);

    /// Cancels the queued tasks of `owner`, or all of them.
    void Purge(WorkerKind kind, const void* owner);
    void PurgeAll(WorkerKind kind);
    /// Runs the queued tasks of `owner` now and waits for them; the others stay queued.
    void Flush(WorkerKind kind, const void* owner);
    void MoveTasks(WorkerKind from, WorkerKind to, const void* owner);

private:
    class Worker;
    std::array<std::unique_ptr<Worker>, kWorkerKindCount> workers_;
};

}  // namespace mmd
