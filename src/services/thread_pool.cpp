#include "services/thread_pool.h"

#include <mutex>
#include <new>
#include <utility>

#include "services/blocking_queue.h"
#include "services/thread.h"
#include "services/trace.h"

namespace mmd {
namespace {

struct WorkerTraits {
    BlockingQueue::WakeRule wakeRule = BlockingQueue::WakeRule::Never;
    bool threadPerTask = false;
    platform::Priority priority = platform::Priority::Normal;
};

constexpr std::array<WorkerTraits, kWorkerKindCount> kWorkerTraits{{
    {.wakeRule = BlockingQueue::WakeRule::AfterEachBatch},
    {.threadPerTask = true},
    {.threadPerTask = true},
    {},
    {.wakeRule = BlockingQueue::WakeRule::Once, .priority = platform::Priority::BelowNormal},
}};

void RunHere(PoolTask& task) {
    try {
        task.Run();
    } catch (const std::bad_alloc&) {
        TracePoint(TraceCategory::Threads);
    }
}

}  // namespace

class ThreadPool::Worker {
public:
    explicit Worker(const WorkerTraits& traits) : queue(traits.wakeRule), traits_(traits) {}
    ~Worker() { End(); }

    bool StartsByItself() const { return traits_.wakeRule == BlockingQueue::WakeRule::Never; }
    bool Start() {
        return thread_.Start([this](ThreadControl& control) { Work(control); }, traits_.priority);
    }
    /// Waits for the running task; what is queued stays so.
    void End() {
        const std::scoped_lock lock(ending_);
        thread_.RequestStop();
        queue.Interrupt();
        thread_.Stop();
    }

    void Run(PoolTask& task) const {
        Thread thread;
        if (!traits_.threadPerTask || !thread.Start([&](ThreadControl&) { RunHere(task); })) RunHere(task);
    }

    BlockingQueue queue;

private:
    void Work(const ThreadControl& control) {
        while (std::unique_ptr<PoolTask> task = queue.Pop(control)) {
            Run(*task);
            task.reset();
            queue.unlock();
        }
    }

    const WorkerTraits& traits_;
    std::mutex ending_;  ///< of two calls at once, one might wait for a new worker that nobody interrupts
    Thread thread_;
};

ThreadPool::ThreadPool() {
    for (uint32_t i = 0; i < kWorkerKindCount; ++i) workers_[i] = std::make_unique<Worker>(kWorkerTraits[i]);
}

ThreadPool::~ThreadPool() {
    // A running task may still push to the other kinds.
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

void ThreadPool::WaitIdle(WorkerKind kind) {
    Worker& worker = WorkerOf(kind);
    if (worker.queue.Wake() && !worker.Start()) {
        const std::scoped_lock turn(worker.queue);
        while (const auto task = worker.queue.Take()) worker.Run(*task);
    }
    worker.queue.WaitUntilEmpty();

    // Events are rare: their worker lives only while there are some to deliver.
    if (kind == WorkerKind::Events) {
        worker.End();
        Wake(kind);  // for an event that came while the worker was on its way out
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

/// Tasks that arrive meanwhile wait for their worker: a busy owner would never let the caller go.
void ThreadPool::Flush(WorkerKind kind, const void* owner) {
    Worker& worker = WorkerOf(kind);
    const std::scoped_lock turn(worker.queue);
    for (size_t left = worker.queue.CountFor(owner); left > 0; --left) {
        if (const auto task = worker.queue.TakeFor(owner)) worker.Run(*task);
    }
}

void ThreadPool::MoveTasks(WorkerKind from, WorkerKind to, const void* owner) {
    if (from == to) {
        TracePoint(TraceCategory::Arguments);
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
