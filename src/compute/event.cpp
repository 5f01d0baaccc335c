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
    const auto self = Ref<Event>::Share(this);  // a callback may give the last other use back
    NoteStatus(execution);
    CallBack(execution);
    if (execution != Execution::Complete) return;
    std::list<Ref<CommandQueue>> sleepers;
    {
        std::scoped_lock lock(mutex_);
        sleepers.swap(sleepers_);
    }
    while (!sleepers.empty()) {
        Sleeper next;
        next.splice(next.begin(), sleepers, sleepers.begin());
        const auto queue = next.front();
        queue->SendReady(next);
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

void Event::WakeWatch() {
    if (EventWatch* const watch = watch_) watch->Wake();
}

bool Event::IsQueued() const {
    std::scoped_lock lock(mutex_);
    return status_ == Execution::Queued && !isAbandoned_;
}

bool Event::Wake(Sleeper& queue) {
    std::scoped_lock lock(mutex_);
    if (status_ == Execution::Complete) return false;
    if (std::ranges::find(sleepers_, queue.front().Get(), &Ref<CommandQueue>::Get) == sleepers_.end())
        sleepers_.splice(sleepers_.end(), queue);
    queue.clear();  // one place is enough
    return true;
}

void Event::CallBack(Execution execution) {
    if (EventWatch::IsThisThread() || !HasCallback(execution)) return;
    if (!watch_ || !ApplicationCalls::Postpone(*this, execution)) Take(execution).Tell();
}

bool Event::HasCallback(Execution execution) const {
    std::scoped_lock lock(mutex_);
    return notices_[static_cast<size_t>(execution)].callback != nullptr;
}

Event::Notice Event::Take(Execution execution, int32_t told) {
    std::scoped_lock lock(mutex_);
    Notice notice = std::exchange(notices_[static_cast<size_t>(execution)], {});
    if (!notice.object) notice.object = this;
    notice.execution = told;
    return notice;
}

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

bool Event::Wait(Ref<Event>* missing) {
    constexpr platform::ms kPoll{1}, kHungGpu{10000};
    const auto self = Ref<Event>::Share(this);  // a callback may give the last other use back
    if (queue_ && !isAbandoned_ && RefreshStatus() == Execution::Queued) {
        queue_->SendUntil(*this, missing);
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
        if (!queue_ || status != Execution::Submitted || !timestamps) {
            platform::Sleep(kPoll);  // until another thread goes on with it
        } else {
            uint64_t stamp;
            {
                std::scoped_lock lock(mutex_);
                stamp = stamp_;
            }
            if (!timestamps->WaitUntilDone(stamp, kHungGpu)) return false;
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
    const auto self = Ref<Event>::Share(this);  // a callback may give the last other use back
    RefreshStatus();
    std::scoped_lock lock(mutex_);
    return times_;
}

void Event::SetCallback(Execution execution, Callback callback, void* userData, void* object) {
    EventWatch* const watch = callback ? &context_.HostDevice().Get<EventWatch>() : nullptr;
    // First of all: other threads call back as soon as there is a callback, and without a watch at once.
    if (watch) watch_ = watch;
    {
        std::scoped_lock lock(mutex_);
        notices_[static_cast<size_t>(execution)] = {callback, userData, object};
    }
    if (watch && !watch->Add(*this)) watch_ = nullptr;
}

Event::Progress Event::CheckProgress(Notice& due) {
    Execution status = RefreshStatus();
    if (status == Execution::Queued && !isAbandoned_ && !std::exchange(wasSent_, true)) {
        SendReady(*queue_);
        status = RefreshStatus();
    }
    for (auto passed = static_cast<int32_t>(Execution::Queued);
         !due.callback && passed >= static_cast<int32_t>(status); --passed)
        due = Take(static_cast<Execution>(passed), passed);
    if (!due.callback && isAbandoned_)
        due = Take(Execution::Complete, static_cast<int32_t>(CallStatus::InvalidOperation));
    if (due.callback) return Progress::Waits;
    const bool isForgotten = !queue_ && GetRefCount() == 1;  // nobody can signal it any more
    if (isAbandoned_ || isForgotten || status == Execution::Complete) return Progress::Told;
    const bool isAtGpu = queue_ && status == Execution::Submitted;
    if (isAtGpu) SubmitRest(context_.HostDevice());  // it may not have left yet
    return isAtGpu ? Progress::AtGpu : Progress::Waits;
}

}  // namespace mmd::compute
