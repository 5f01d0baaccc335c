#include "encode/framework/completion_worker.h"

#include <mutex>

#include "platform/clock.h"
#include "platform/process.h"

namespace mmd {

bool CompletionWorker::Start() {
    return thread_.Start([work = work_](ThreadControl& control) { work->Run(control); });
}

void CompletionWorker::Finish() {
    work_->NotifyAll();
    thread_.Stop();
}

void CompletionWorker::Push(uint64_t task) {
    work_->Push(task);
    thread_.Wake();
}

void CompletionWorker::Work::Reserve() {
    const std::scoped_lock lock(lock_);
    tasks_.reserve(tasks_.size() + 1);
}

void CompletionWorker::Work::Push(uint64_t task) {
    const std::scoped_lock lock(lock_);
    if (tasks_.empty() || tasks_.back() != task) tasks_.push_back(task);
}

/// Has the thread call `notify` for all tasks before it ends, unless this is that thread, inside `notify`.
void CompletionWorker::Work::NotifyAll() { notifiesAll_ = thread_ != platform::CurrentThreadId(); }

std::optional<uint64_t> CompletionWorker::Work::OldestTask() {
    const std::scoped_lock lock(lock_);
    if (tasks_.empty()) return {};
    return tasks_.front();
}

/// The thread: sleeps until tasks are pushed, then polls the engine every millisecond until each is done.
/// When asked to stop, it drops the remaining tasks or, after `NotifyAll`, calls `notify` for them without
/// waiting.
void CompletionWorker::Work::Run(ThreadControl& control) {
    constexpr int kTriesPerIdleCheck = 16;  // `isIdle_` asks the host, which takes longer than `isDone_`
    thread_ = platform::CurrentThreadId();
    for (bool isRunning = true; isRunning;) {
        isRunning = control.WaitForWake();  // false: the thread is to end
        while (const std::optional<uint64_t> task = isRunning || notifiesAll_ ? OldestTask() : std::nullopt) {
            for (int tries = 1; !notifiesAll_ && !isDone_(*task); ++tries) {
                if (control.IsStopRequested() && !notifiesAll_) return;
                if (isIdle_ && tries % kTriesPerIdleCheck == 0 && isIdle_()) break;  // the task was lost
                platform::Sleep(platform::ms(1));
            }
            {
                const std::scoped_lock lock(lock_);
                tasks_.erase(tasks_.begin());
            }
            notify_(*task);
            if (control.IsStopRequested() && !notifiesAll_) return;
        }
    }
}

}  // namespace mmd
