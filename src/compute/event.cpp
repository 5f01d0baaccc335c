#include "compute/event.h"

#include <mutex>
#include <utility>

#include "compute/queue.h"
#include "gpu/instruments/gpu_timestamps.h"
#include "gpu/instruments/perf_monitor.h"
#include "module/adapter_core.h"
#include "module/device_base.h"

namespace mmd {

ZupEvent::ZupEvent(ZupCommandQueue& queue, uint32_t commandType)
    : ZupObject(&queue.Context()),
      context_(queue.Context()),
      queue_(ZupRef<ZupCommandQueue>::Share(&queue)),
      status_(ZupExecution::Queued),
      commandType_(commandType) {}

ZupEvent::ZupEvent(ZupContext& context) : ZupObject(&context), context_(context) {}

ZupEvent::~ZupEvent() = default;

void ZupEvent::SetStatus(ZupExecution execution) {
    const auto self = ZupRef<ZupEvent>::Share(this);  // a callback may give the last other use back
    NoteStatus(execution);
    CallBack(execution);
    if (execution != ZupExecution::Complete) return;
    std::list<ZupRef<ZupCommandQueue>> sleepers;
    {
        std::scoped_lock lock(mutex_);
        sleepers.swap(sleepers_);
    }
    while (!sleepers.empty()) {
        ZupSleeper next;
        next.splice(next.begin(), sleepers, sleepers.begin());
        const auto queue = next.front();
        queue->SendReady(next);
    }
}

void ZupEvent::NoteStatus(ZupExecution execution) {
    std::scoped_lock lock(mutex_);
    status_ = execution;
}

bool ZupEvent::IsQueued() const {
    std::scoped_lock lock(mutex_);
    return status_ == ZupExecution::Queued && !isAbandoned_;
}

bool ZupEvent::Wake(ZupSleeper& queue) {
    std::scoped_lock lock(mutex_);
    if (status_ == ZupExecution::Complete) return false;
    sleepers_.splice(sleepers_.end(), queue);
    return true;
}

/// An application may free its data in a callback, so none runs twice.
void ZupEvent::CallBack(ZupExecution execution) {
    Handler handler;
    {
        std::scoped_lock lock(mutex_);
        handler = std::exchange(handlers_[static_cast<size_t>(execution)], {});
    }
    if (handler.callback)
        handler.callback(handler.object ? handler.object : this, static_cast<int32_t>(execution),
                         handler.userData);
}

ZupExecution ZupEvent::RefreshStatus() {
    MmdDeviceBase& device = context_.HostDevice();
    const GpuTimestamps* const timestamps = device.GetPerfMonitor().Timestamps();
    ZupExecution status;
    {
        std::scoped_lock lock(mutex_);
        const bool isAtGpu = queue_ && status_ == ZupExecution::Submitted;
        if (isAtGpu && (!timestamps || timestamps->IsDone(stamp_))) {
            status_ = ZupExecution::Complete;
            const auto ticks = timestamps ? timestamps->Find(stamp_) : std::nullopt;
            const AdapterInfo& info = device.Adapter().Info();
            if (ticks) times_ = {GpuTicksToSeconds(info, ticks->begin), GpuTicksToSeconds(info, ticks->end)};
        }
        status = status_;
    }
    if (status == ZupExecution::Complete) CallBack(status);
    return status;
}

bool ZupEvent::Wait(ZupRef<ZupEvent>* missing) {
    constexpr platform::ms kPoll{1}, kHungGpu{10000};
    const auto self = ZupRef<ZupEvent>::Share(this);  // a callback may give the last other use back
    if (queue_ && !isAbandoned_ && RefreshStatus() == ZupExecution::Queued) {
        queue_->SendUntil(*this, missing);
        if (RefreshStatus() == ZupExecution::Queued) return false;
    }
    while (!isAbandoned_) {
        const ZupExecution status = RefreshStatus();
        if (status == ZupExecution::Complete) return true;
        if (!queue_ && missing) {
            *missing = self;
            return false;
        }
        const GpuTimestamps* const timestamps = context_.HostDevice().GetPerfMonitor().Timestamps();
        if (!queue_ || status != ZupExecution::Submitted || !timestamps) {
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

void ZupEvent::SetStamp(uint64_t stamp) {
    std::scoped_lock lock(mutex_);
    stamp_ = stamp;
}

uint32_t ZupEvent::GetCommandType() const {
    std::scoped_lock lock(mutex_);
    return commandType_;
}

void ZupEvent::SetCommandType(uint32_t type) {
    std::scoped_lock lock(mutex_);
    commandType_ = type;
}

ZupEvent::Times ZupEvent::GetTimes() {
    const auto self = ZupRef<ZupEvent>::Share(this);  // a callback may give the last other use back
    RefreshStatus();
    std::scoped_lock lock(mutex_);
    return times_;
}

void ZupEvent::SetCallback(ZupExecution execution, Callback callback, void* userData, void* object) {
    std::scoped_lock lock(mutex_);
    handlers_[static_cast<size_t>(execution)] = {callback, userData, object};
}

}  // namespace mmd
