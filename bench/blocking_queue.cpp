// Compares the library's task queue with the simplest alternative: a mutex and a deque.

#include "services/blocking_queue.h"

#include <benchmark/benchmark.h>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

#include "services/thread.h"

namespace mmd {
namespace {

// Neither benchmark calls Run, so the times contain moving tasks through a queue and no work of
// the tasks.
class EmptyTask : public PoolTask {
public:
    EmptyTask() : PoolTask(nullptr) {}
    void Run() override {}
};

using Tasks = std::vector<std::unique_ptr<PoolTask>>;

class PlainQueue {
public:
    void Push(std::unique_ptr<PoolTask> task) {
        {
            const std::scoped_lock lock(mutex_);
            tasks_.push_back(std::move(task));
        }
        // The lock is released by now, so the woken thread doesn't run into a mutex that is still
        // held here.
        changed_.notify_one();
    }
    std::unique_ptr<PoolTask> Pop() {
        std::unique_lock lock(mutex_);
        // The condition is checked before waiting, too, so a task pushed earlier is found, and a
        // wakeup without a task goes back to waiting.
        changed_.wait(lock, [this] { return !tasks_.empty(); });
        std::unique_ptr<PoolTask> task = std::move(tasks_.front());
        tasks_.pop_front();
        return task;
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<std::unique_ptr<PoolTask>> tasks_;
};

/// The library's queue, used as its worker threads do.
class WorkersQueue {
public:
    void Push(std::unique_ptr<PoolTask> task) { queue_.Push(std::move(task)); }
    std::unique_ptr<PoolTask> Pop() {
        std::unique_ptr<PoolTask> task = queue_.Pop(control_);
        // Pop leaves the queue locked for its caller, who has to unlock it before others can go
        // on.
        queue_.unlock();
        return task;
    }

private:
    ThreadControl control_;
    BlockingQueue queue_{BlockingQueue::WakeRule::NotNeeded};
};

constexpr size_t kTaskCount = 1000;

Tasks MakeTasks() {
    Tasks tasks(kTaskCount);
    for (auto& task : tasks) task = std::make_unique<EmptyTask>();
    return tasks;
}

template <class Queue>
void OneThread(benchmark::State& state) {
    Queue queue;
    Tasks tasks = MakeTasks();
    for (auto _ : state) {
        for (auto& task : tasks) queue.Push(std::move(task));
        // The tasks return to the vector that they came from, so the next iteration allocates
        // none. Pop never has to wait here, as all 1000 are queued first.
        for (auto& task : tasks) task = queue.Pop();
    }
    state.SetItemsProcessed(state.iterations() * kTaskCount);
}

template <class Queue>
void ProducerAndWorker(benchmark::State& state) {
    Queue queue;
    Tasks tasks = MakeTasks();
    Tasks done(kTaskCount);
    for (auto _ : state) {
        // Starting and joining the thread is timed as well, spread over 1000 tasks.
        std::thread worker([&] {
            for (auto& task : done) task = queue.Pop();
        });
        for (auto& task : tasks) queue.Push(std::move(task));
        worker.join();
        // Only after the join may this thread touch `done`. The swap makes the received tasks the
        // next ones to push and leaves empty pointers to be overwritten.
        tasks.swap(done);
    }
    state.SetItemsProcessed(state.iterations() * kTaskCount);
}

BENCHMARK(OneThread<PlainQueue>);
BENCHMARK(OneThread<WorkersQueue>);
// Real time, as the CPU time of the main thread would leave out its waiting for the worker.
BENCHMARK(ProducerAndWorker<PlainQueue>)->UseRealTime();
BENCHMARK(ProducerAndWorker<WorkersQueue>)->UseRealTime();

}  // namespace
}  // namespace mmd
