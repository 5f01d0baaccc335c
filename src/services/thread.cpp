#include "services/thread.h"

#include <new>
#include <utility>

#include "platform/process.h"
#include "services/trace.h"

namespace mmd {

void ThreadControl::RequestStop() {
    stopRequested_.store(true, std::memory_order_release);
    wake_.Set();
}

bool ThreadControl::WaitForWake() {
    wake_.Wait();
    wake_.Reset();
    return !IsStopRequested();
}

/// Starts a thread, unless there is one. Errors of `body` for lack of memory end the thread, not the process.
bool Thread::Start(Body body, platform::Priority priority) try {
    const std::scoped_lock lock(lock_);
    if (running_) return true;

    auto running = std::make_shared<Running>();
    running->native = platform::NativeThread::Start([control = running->control, run = std::move(body)] {
        try {
            run(*control);
        } catch (const std::bad_alloc&) {
            TraceFailure(TraceCategory::Threads);
        }
        return 0u;
    });
    if (!running->native) {
        TraceFailure(TraceCategory::Threads);
        return false;
    }
    if (priority != platform::Priority::Normal) running->native->SetPriority(priority);
    running_ = std::move(running);
    return true;
} catch (const std::bad_alloc&) {
    TraceFailure(TraceCategory::Threads);
    return false;
}

bool Thread::IsRunning() const {
    const auto running = Current();
    return running && running->native->IsRunning();
}

void Thread::Wake() {
    if (const auto running = Current()) running->control->Wake();
}

void Thread::RequestStop() {
    if (const auto running = Current()) running->control->RequestStop();
}

/// Joins the thread without holding the lock, so that it can still be woken meanwhile.
bool Thread::Stop(std::optional<platform::ms> limit) {
    const auto running = Current();
    if (!running) return true;
    if (running->native->Id() == platform::CurrentThreadId()) {
        Terminate();
        return true;
    }
    const bool hadEnded = !running->native->IsRunning();
    running->control->RequestStop();
    if (!running->native->Join(limit)) return false;
    Forget(running);
    return !hadEnded;  // false: the thread had ended before it was asked to
}

/// Gives up on the thread's end.
void Thread::Terminate() {
    const auto running = Current();
    if (!running) return;
    running->control->RequestStop();
    running->native->Abandon();
    Forget(running);
}

std::shared_ptr<Thread::Running> Thread::Current() const {
    const std::scoped_lock lock(lock_);
    return running_;
}

/// Allows another start, unless there was one already.
void Thread::Forget(const std::shared_ptr<Running>& running) {
    const std::scoped_lock lock(lock_);
    if (running_ == running) running_.reset();
}

}  // namespace mmd
