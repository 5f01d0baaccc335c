#include "services/thread_pool.h"

#include <mutex>
#include <new>
#include <utility>

#include "services/blocking_queue.h"
#include "services/thread.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// How the tasks of a kind are run.
struct WorkerTraits {
    BlockingQueue::WakeRule wakeRule = BlockingQueue::WakeRule::NotNeeded;
    /// The worker runs each task on a new thread, and waits for that.
    bool threadPerTask = false;
    platform::Priority priority = platform::Priority::Normal;
};

/// How each kind of worker runs its tasks, in the order of `WorkerKind`.
constexpr std::array<WorkerTraits, kWorkerKindCount> kWorkerTraits{{
    /* Events */ {.wakeRule = BlockingQueue::WakeRule::AfterEachBatch},
    /* Power */ {.threadPerTask = true},
    /* Dx11 */ {.threadPerTask = true},
    /* TraceDumps */ {},
    /* CapabilityRequests */
    {.wakeRule = BlockingQueue::WakeRule::Once, .priority = platform::Priority::BelowNormal},
}};

/// Runs a task on this thread. Without memory, it fails silently except for a trace point.
void RunHere(PoolTask& task) {
    try {
        task.Run();
    } catch (const std::bad_alloc&) {
        TraceFailure(TraceCategory::Threads);
    }
}

}  // namespace

/// The queue and the thread of a kind.
class ThreadPool::Worker {
public:
    explicit Worker(const WorkerTraits& traits) : queue(traits.wakeRule), traits_(traits) {}
    ~Worker() { End(); }

    bool StartsByItself() const { return traits_.wakeRule == BlockingQueue::WakeRule::NotNeeded; }
    bool Start() {
        return thread_.Start([this](ThreadControl& control) { Work(control); }, traits_.priority);
    }
    /// Waits for the running task and ends the thread. Tasks in the queue remain.
    void End() {
        const std::scoped_lock lock(ending_);
        thread_.RequestStop();
        queue.Interrupt();
        thread_.Stop();
    }

    /// Runs a task on a thread of its own or, if there is none to be had or needed, here.
    void Run(PoolTask& task) const {
        Thread thread;  // its destructor waits until the task has run
        if (!traits_.threadPerTask || !thread.Start([&](ThreadControl&) { RunHere(task); })) RunHere(task);
    }

    BlockingQueue queue;

private:
    /// What the worker's thread does: runs tasks until it's asked to stop.
    void Work(const ThreadControl& control) {
        while (std::unique_ptr<PoolTask> task = queue.Pop(control)) {
            Run(*task);
            task.reset();
            queue.unlock();  // `Pop` has locked it for this task
        }
    }

    const WorkerTraits& traits_;
    /// Allows one `End` at a time. Else, once the first has ended, a new thread could start after the second
    /// one's `Interrupt`. Its `Stop` would wait forever, as nothing interrupts the new thread's `Pop`.
    std::mutex ending_;
    Thread thread_;
};

ThreadPool::ThreadPool() {
    for (uint32_t i = 0; i < kWorkerKindCount; ++i) workers_[i] = std::make_unique<Worker>(kWorkerTraits[i]);
}

ThreadPool::~ThreadPool() {
    // A running task may still add tasks of other kinds.
    for (const auto& worker : workers_) worker->End();
}

void ThreadPool::Push(WorkerKind kind, std::unique_ptr<PoolTask> task) {
    Worker& worker = WorkerOf(kind);
    worker.queue.Push(std::move(task));
    if (worker.StartsByItself()) worker.Start();
}

void ThreadPool::PushAndWait(WorkerKind kind, std::unique_ptr<PoolTask> task) {
    Push(kind, std::move(task));
    WaitIdle(kind);
}

void ThreadPool::Wake(WorkerKind kind) {
    Worker& worker = WorkerOf(kind);
    if (worker.queue.Wake()) worker.Start();
}

/// Wakes the worker if there are tasks, and waits until all have run. If its thread can't be started, runs
/// them on the caller's.
void ThreadPool::WaitIdle(WorkerKind kind) {
    Worker& worker = WorkerOf(kind);
    if (worker.queue.Wake() && !worker.Start()) {
        const std::scoped_lock turn(worker.queue);
        while (const auto task = worker.queue.Take()) worker.Run(*task);
    }
    worker.queue.WaitUntilEmpty();

    // Events are rare, so their worker's thread only exists while there are some.
    if (kind == WorkerKind::Events) {
        worker.End();
        Wake(kind);  // for an event that was added while the thread was ending
    }
}

void ThreadPool::Pause(WorkerKind kind) { WorkerOf(kind).queue.Pause(); }

void ThreadPool::Resume(WorkerKind kind) {
    WorkerOf(kind).queue.Resume();
    Wake(kind);
}

void ThreadPool::Purge(WorkerKind kind, const void* owner) {
    BlockingQueue& queue = WorkerOf(kind).queue;
    const std::scoped_lock turn(queue);
    while (queue.Take(owner)) {
    }
}

void ThreadPool::PurgeAll(WorkerKind kind) {
    BlockingQueue& queue = WorkerOf(kind).queue;
    const std::scoped_lock turn(queue);
    while (queue.Take()) {
    }
}

/// Runs the tasks whose results `owner` needs. Those that are added meanwhile are left to the worker, or an
/// owner that adds many would never let the caller continue.
void ThreadPool::Flush(WorkerKind kind, const void* owner) {
    Worker& worker = WorkerOf(kind);
    const std::scoped_lock turn(worker.queue);
    for (size_t left = worker.queue.CountFor(owner); left > 0; --left) {
        if (const auto task = worker.queue.TakeFor(owner)) worker.Run(*task);
    }
}

size_t ThreadPool::CountFor(WorkerKind kind, const void* owner) {
    return WorkerOf(kind).queue.CountFor(owner);
}

/// Moves tasks in their order, while neither of them can run.
void ThreadPool::MoveTasks(WorkerKind from, WorkerKind to, const void* owner) {
    if (from == to) {
        TraceFailure(TraceCategory::Arguments);
        return;
    }
    {
        BlockingQueue& source = WorkerOf(from).queue;
        const std::scoped_lock turn(source);
        while (auto task = source.Take(owner)) WorkerOf(to).queue.Push(std::move(task));
    }
    Wake(from);
    Wake(to);
}

}  // namespace mmd
