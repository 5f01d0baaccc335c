#include "platform/callback_thread.h"

#include <algorithm>
#include <condition_variable>
#include <vector>

#include "platform/manual_time.h"
#include "platform/no_throw.h"
#include "platform/thread.h"

namespace mmd::platform {

static_assert(std::is_trivially_destructible_v<CallbackThread>);
constinit CallbackThread timerThread;
constinit CallbackThread powerThread;
constinit std::atomic<uint32_t> startedCallbackThreads = 0;

/// The thread's data, which only exist as long as it does. `CallbackThread::mutex_` guards them.
struct CallbackThread::Worker {
    int64_t NextDue() const {
        int64_t next = CallbackEntry::kNever;
        for (const auto& entry : entries) next = std::min(next, entry->due);
        return next;
    }
    bool IsCurrentThread() const { return self == std::this_thread::get_id(); }

    std::vector<std::shared_ptr<CallbackEntry>> entries;
    const CallbackEntry* running = nullptr;  ///< the entry whose callback is running
    uint32_t waiting = 0;                    ///< threads that still use this object
    bool quit = false;
    std::condition_variable changed;
    std::thread::id self;
    std::unique_ptr<NativeThread> thread;
};

/// Sets the times of an entry, and starts the thread if there is none.
bool CallbackThread::Arm(const std::shared_ptr<CallbackEntry>& entry, int64_t due, int64_t period) {
    return OrNothing([&] {
        const std::scoped_lock lock(mutex_);
        if (entry->isOver) return false;
        if (!worker_) {
            auto worker = std::make_unique<Worker>();
            worker->thread = NativeThread::Start([this, started = worker.get()] {
                Run(*started);
                return 0u;
            });
            if (!worker->thread) return false;
            ++startedCallbackThreads;
            worker_ = worker.release();
        }
        if (std::ranges::find(worker_->entries, entry) == worker_->entries.end()) {
            worker_->entries.push_back(entry);
        }
        entry->due = due;
        entry->period = period;
        worker_->changed.notify_all();
        return true;
    });
}

void CallbackThread::Remove(CallbackEntry* entry) {
    std::unique_lock lock(mutex_);
    entry->isOver = true;  // its callback may be running, and about to add it again
    if (!worker_) return;
    std::erase_if(worker_->entries, [&](const auto& other) { return other.get() == entry; });
    worker_->changed.notify_all();
    if (worker_->IsCurrentThread()) return;
    WaitUntil(lock, [&] { return worker_->running != entry; });
    FinishIfUnused(std::move(lock));
}

int64_t CallbackThread::NextDue() {
    const std::scoped_lock lock(mutex_);
    return worker_ ? worker_->NextDue() : CallbackEntry::kNever;
}

void CallbackThread::Wake() {
    const std::scoped_lock lock(mutex_);
    if (worker_) worker_->changed.notify_all();
}

/// Waits until no callback is running or due.
void CallbackThread::Settle() {
    std::unique_lock lock(mutex_);
    if (!worker_ || worker_->IsCurrentThread()) return;
    worker_->changed.notify_all();
    WaitUntil(lock, [&] { return !worker_->running && worker_->NextDue() > Ticks(); });
    FinishIfUnused(std::move(lock));
}

void CallbackThread::End() {
    std::unique_lock lock(mutex_);
    if (!worker_) return;
    worker_->entries.clear();
    WaitUntil(lock, [&] { return !worker_->running && worker_->waiting == 1; });  // only this call waits
    Finish(std::move(lock));
}

template <class Condition>
void CallbackThread::WaitUntil(std::unique_lock<std::mutex>& lock, Condition condition) {
    ++worker_->waiting;
    worker_->changed.wait(lock, condition);
    --worker_->waiting;
    worker_->changed.notify_all();  // `End` waits until no other thread uses the worker
}

void CallbackThread::FinishIfUnused(std::unique_lock<std::mutex> lock) {
    // A callback that has removed its own entry may still be running. It may need a lock that the caller has,
    // so don't wait for it here.
    if (worker_->entries.empty() && !worker_->running && worker_->waiting == 0) Finish(std::move(lock));
}

/// Ends the thread, and waits for it without the lock.
void CallbackThread::Finish(std::unique_lock<std::mutex> lock) {
    const std::unique_ptr<Worker> worker(std::exchange(worker_, nullptr));
    worker->quit = true;
    worker->changed.notify_all();
    lock.unlock();
    worker->thread->Join();
}

/// The mutex is released during each callback.
void CallbackThread::Run(Worker& worker) {
    std::unique_lock lock(mutex_);
    worker.self = std::this_thread::get_id();
    while (!worker.quit) {
        const int64_t now = Ticks();
        const auto next = std::ranges::min_element(worker.entries, {}, [](const auto& e) { return e->due; });
        if (next == worker.entries.end() || (*next)->due > now) {
            const int64_t due = next == worker.entries.end() ? CallbackEntry::kNever : (*next)->due;
            if (due == CallbackEntry::kNever || IsTimeManual()) {
                worker.changed.wait(lock);
            } else {
                worker.changed.wait_for(lock, TickDuration(due - now));
            }
            continue;
        }

        // Set the next time before the callback, which may change or remove its own entry. If calls were
        // missed, they aren't made up for: the next one follows after a whole period.
        std::shared_ptr<CallbackEntry> entry = *next;
        const int64_t following = entry->due + entry->period;
        entry->due = entry->period == 0 ? CallbackEntry::kNever
                     : following > now  ? following
                                        : now + entry->period;
        worker.running = entry.get();
        lock.unlock();
        OrNothing([&] { entry->callback(); });  // a callback without memory must not end the process
        entry.reset();  // this may destroy the callback, and with it objects that need the mutex
        lock.lock();
        worker.running = nullptr;
        worker.changed.notify_all();
    }
}

}  // namespace mmd::platform
