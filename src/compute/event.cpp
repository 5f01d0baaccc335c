#include "compute/event.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "compute/application_calls.h"
#include "compute/event_watch.h"
#include "compute/queue.h"
#include "gpu/command_scope.h"
#include "gpu/instruments/gpu_timestamps.h"
#include "gpu/instruments/perf_monitor.h"
#include "module/device_base.h"
#include "module/device_services.h"

// Events follow commands for applications. Those may call back into the runtime, or end anything, in the
// callbacks that they set. So an event keeps itself while it calls back, and holds no lock.

namespace mmd::compute {

Event::Event(CommandQueue& queue, uint32_t commandType)
    : Object(&queue.GetContext()),
      context_(queue.GetContext()),
      queue_(Ref<CommandQueue>::Share(&queue)),
      status_(Execution::Queued),
      commandType_(commandType) {}

Event::Event(Context& context) : Object(&context), context_(context) {}

Event::~Event() = default;

void Event::SetStatus(Execution execution) {
    const auto self = Ref<Event>::Share(this);  // a callback may release the last other use
    NoteStatus(execution);
    CallBack(execution);
    if (execution != Execution::Complete) return;
    std::list<Ref<CommandQueue>> waiting;
    {
        std::scoped_lock lock(mutex_);
        waiting.swap(waitingQueues_);
    }
    while (!waiting.empty()) {
        WaitingQueue next;
        next.splice(next.begin(), waiting, waiting.begin());
        const auto queue = next.front();
        queue->SubmitReady(next);  // if the queue has to wait for another event, that takes `next` over
    }
}

void Event::NoteStatus(Execution execution) {
    {
        std::scoped_lock lock(mutex_);
        status_ = execution;
    }
    WakeWatch();
}

void Event::Abandon() {
    isAbandoned_ = true;
    WakeWatch();
}

/// Wakes the thread that calls the application back, if the event has a callback.
void Event::WakeWatch() {
    if (EventWatch* const watch = watch_) watch->Wake();
}

bool Event::IsQueued() const {
    std::scoped_lock lock(mutex_);
    return status_ == Execution::Queued && !isAbandoned_;
}

bool Event::AddWaitingQueue(WaitingQueue& queue) {
    std::scoped_lock lock(mutex_);
    if (status_ == Execution::Complete) return false;
    if (std::ranges::find(waitingQueues_, queue.front().Get(), &Ref<CommandQueue>::Get) ==
        waitingQueues_.end())
        waitingQueues_.splice(waitingQueues_.end(), queue);
    queue.clear();  // still has the queue if that was in the list already
    return true;
}

/// Calls the application back: now, at the end of its present call, or later on the thread of the watch. On
/// that thread does nothing, as the watch itself runs the callbacks that it finds due, in their order.
void Event::CallBack(Execution execution) {
    if (EventWatch::IsWatchThread() || !HasCallback(execution)) return;
    if (!watch_ || !ApplicationCalls::Postpone(*this, execution)) TakeCallback(execution).Run();
}

bool Event::HasCallback(Execution execution) const {
    std::scoped_lock lock(mutex_);
    return notices_[static_cast<size_t>(execution)].callback != nullptr;
}

/// Takes the callback for `execution` out. `told`: the number that it gets, negative for a lost command.
Event::Notice Event::TakeCallback(Execution execution, int32_t told) {
    std::scoped_lock lock(mutex_);
    Notice notice = std::exchange(notices_[static_cast<size_t>(execution)], {});
    if (!notice.object) notice.object = this;
    notice.execution = told;
    return notice;
}

/// Asks the GPU whether it has done the command's batch. Without timestamps, it counts as done.
Execution Event::RefreshStatus() {
    GpuDevice& device = context_.HostDevice();
    const GpuTimestamps* const timestamps = device.GetPerfMonitor().Timestamps();
    Execution status;
    {
        std::scoped_lock lock(mutex_);
        const bool isAtGpu = queue_ && status_ == Execution::Submitted;
        if (isAtGpu && (!timestamps || timestamps->IsDone(stamp_))) {
            status_ = Execution::Complete;
            const auto ticks = timestamps ? timestamps->Find(stamp_) : std::nullopt;
            const AdapterInfo& info = InfoOf(device);
            if (ticks) times_ = {GpuTicksToSeconds(info, ticks->begin), GpuTicksToSeconds(info, ticks->end)};
        }
        status = status_;
    }
    if (status == Execution::Complete) CallBack(status);
    return status;
}

uint64_t Event::GetStamp() const {
    const std::scoped_lock lock(mutex_);
    return stamp_;
}

bool Event::Wait(Ref<Event>* missing) {
    constexpr platform::ms kPoll{1}, kHungGpu{10000};
    const auto self = Ref<Event>::Share(this);  // a callback may release the last other use
    // Has the queue submit the command. If that can't be done yet, there is nothing to wait for.
    if (queue_ && !isAbandoned_ && RefreshStatus() == Execution::Queued) {
        queue_->SubmitUntil(*this, missing);
        if (RefreshStatus() == Execution::Queued) return false;
    }
    while (!isAbandoned_ && !ApplicationCalls::IsCancelled()) {
        const Execution status = RefreshStatus();
        if (status == Execution::Complete) return true;
        if (!queue_ && missing) {
            *missing = self;
            return false;
        }
        const GpuTimestamps* const timestamps = context_.HostDevice().GetPerfMonitor().Timestamps();
        const bool isAtGpu = queue_ && status == Execution::Submitted && timestamps;
        if (!isAtGpu) {
            platform::Sleep(kPoll);  // the application has to signal the event, or another thread submits it
        } else if (!timestamps->WaitUntilDone(GetStamp(), kHungGpu)) {
            return false;
        }
    }
    return false;
}

void Event::SetStamp(uint64_t stamp) {
    std::scoped_lock lock(mutex_);
    stamp_ = stamp;
}

uint32_t Event::GetCommandType() const {
    std::scoped_lock lock(mutex_);
    return commandType_;
}

void Event::SetCommandType(uint32_t type) {
    std::scoped_lock lock(mutex_);
    commandType_ = type;
}

Event::Times Event::GetTimes() {
    const auto self = Ref<Event>::Share(this);  // a callback may release the last other use
    RefreshStatus();
    std::scoped_lock lock(mutex_);
    return times_;
}

bool Event::SetCallback(Execution execution, Callback callback, void* userData, void* object) {
    const auto self = Ref<Event>::Share(this);  // the callback may release the last other use at once
    EventWatch* const watch = callback ? &context_.HostDevice().Get<EventWatch>() : nullptr;
    // First all that can fail: once the callback is set, it may come.
    std::list<Ref<Event>> followed;
    if (watch) followed.push_back(self);
    if (watch && !watch->Start()) return false;
    // Set the watch before the callback: if an event has none, the thread that notices its progress calls the
    // application back at once, in the middle of a call.
    if (watch) watch_ = watch;
    {
        std::scoped_lock lock(mutex_);
        notices_[static_cast<size_t>(execution)] = {callback, userData, object};
    }
    if (watch) ++watchUses_;
    if (watch) watch->Add(followed);
    return true;
}

/// Finds the first callback that is due. Commands progress from `Queued`, the largest number, down to 0.
Event::Progress Event::CheckProgress(Notice& due) {
    // Read the uses of the watch first, as it may get another one meanwhile, and the status last.
    const uint32_t watchUses = watchUses_;
    const bool isForgotten = !queue_ && GetRefCount() == watchUses;  // nothing can signal it any more
    Execution status = RefreshStatus();
    if (status == Execution::Queued && !isAbandoned_ && !wasSent_) {
        SubmitReady(*queue_);
        wasSent_ = true;
        status = RefreshStatus();
    }
    // A command that won't run doesn't get further, so its other callbacks are due, too.
    const bool isLost = isAbandoned_;
    const auto reached = static_cast<int32_t>(status), last = isLost ? 0 : reached;
    for (auto passed = static_cast<int32_t>(Execution::Queued); !due.callback && passed >= last; --passed)
        due = TakeCallback(static_cast<Execution>(passed),
                           passed >= reached ? passed : static_cast<int32_t>(CallStatus::InvalidOperation));
    if (due.callback) return Progress::Waits;  // for the callback, after which the watch looks again
    if (isLost || isForgotten || status == Execution::Complete) {
        --watchUses_;
        return Progress::Told;
    }
    const bool isAtGpu = queue_ && status == Execution::Submitted;
    if (isAtGpu) SubmitPendingWork(context_.HostDevice());  // it may still wait for its submission
    return isAtGpu ? Progress::AtGpu : Progress::Waits;
}

}  // namespace mmd::compute
