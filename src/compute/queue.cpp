#include "compute/queue.h"

#include <algorithm>
#include <list>
#include <mutex>
#include <new>

#include "gpu/command_scope.h"
#include "gpu/instruments/gpu_timestamps.h"
#include "gpu/instruments/perf_monitor.h"
#include "gpu/packet_writer.h"
#include "module/adapter_core.h"
#include "module/device_base.h"

namespace mmd {
namespace {

/// Fails when the host doesn't let the GPU run what was recorded.
ZupStatus SubmitToGpu(const ZupCommandQueue& queue) {
    const std::scoped_lock recording(queue.Context().RecordingLock());
    MmdDeviceBase& device = queue.Context().HostDevice();
    const SequenceWatch watch(device);
    device.MainWriter()->SubmitAndTime();
    return watch.Judge(Status::Ok) == Status::Ok ? ZupStatus::Success : ZupStatus::InvalidOperation;
}

bool AwaitEvents(const ZupCommandQueue& queue, const ZupCommand& command) {
    if (!command.WaitList().empty()) SubmitToGpu(queue);  // they may wait for what this queue recorded
    return std::ranges::all_of(command.WaitList(), [](const auto& event) { return event->Wait(); });
}

/// Missing memory is a failure like others.
template <typename Step>
bool Try(Step step) {
    try {
        return step();
    } catch (const std::bad_alloc&) {
        return false;
    }
}

bool Record(const ZupCommandQueue& queue, ZupCommand& command) {
    if (!Try([&] { return command.Execute(); })) return false;
    const GpuTimestamps* const timestamps = queue.Context().HostDevice().GetPerfMonitor().Timestamps();
    if (command.Event()) command.Event()->SetStamp(timestamps ? timestamps->Newest() : 0);
    return true;
}

/// What waits for a lost command is lost, too.
bool IsLost(const ZupCommand& command) {
    return command.IsLost() ||
           std::ranges::any_of(command.WaitList(), [](const auto& event) { return event->IsAbandoned(); });
}

void Abandon(const ZupCommand& command) {
    if (command.Event()) command.Event()->Abandon();
}

void TellEvent(ZupCommand& command, ZupExecution execution) {
    if (command.Event()) command.Event()->SetStatus(execution);
}

ZupStatus WaitForGpu(const ZupCommandQueue& queue) {
    constexpr platform::ms kHungGpu{10000};
    const GpuTimestamps* const timestamps = queue.Context().HostDevice().GetPerfMonitor().Timestamps();
    const bool isDone = !timestamps || timestamps->WaitUntilDone(timestamps->Newest(), kHungGpu);
    return isDone ? ZupStatus::Success : ZupStatus::OutOfResources;
}

class ZupImmediateQueue final : public ZupCommandQueue {
public:
    using ZupCommandQueue::ZupCommandQueue;

    ZupStatus Submit(ZupCommand& command, bool /*blocking*/) override {
        if (!AwaitEvents(*this, command) || !Record(*this, command)) return ZupStatus::InvalidOperation;
        TellEvent(command, ZupExecution::Submitted);
        if (!command.WantsCompletion()) return ZupStatus::Success;
        const ZupStatus status = SubmitToGpu(*this);
        const bool isBack = Try([&] { return command.Complete(); });
        return isBack ? status : ZupStatus::InvalidOperation;
    }
    ZupStatus Flush() override { return SubmitToGpu(*this); }
    ZupStatus Finish() override {
        const ZupStatus status = Flush();
        return status == ZupStatus::Success ? WaitForGpu(*this) : status;
    }
    bool Defers() const override { return false; }
};

/// Several threads may use it. Others go on enqueueing while one flushes.
class ZupDeferredQueue final : public ZupCommandQueue {
public:
    using ZupCommandQueue::ZupCommandQueue;

    ZupStatus Submit(ZupCommand& command, bool blocking) override;
    ZupStatus Flush() override;
    ZupStatus Finish() override { return Finish(nullptr); }
    bool Defers() const override { return true; }
    void Drop() override;

private:
    using Command = ZupRef<ZupCommand>;
    using Commands = std::list<Command>;

    static constexpr size_t kMostCommands = 2047;

    /// Null when there is none.
    Command Oldest() {
        const std::scoped_lock lock(mutex_);
        return commands_.empty() ? nullptr : commands_.front();
    }
    void MoveOldest(Commands& to) {
        const std::scoped_lock lock(mutex_);
        to.splice(to.end(), commands_, commands_.begin());
    }
    ZupStatus Finish(const ZupCommand* newest);

    platform::Mutex flushing_;  ///< held by whoever takes commands out
    platform::Mutex mutex_;     ///< guards the list itself
    Commands commands_;
};

ZupStatus ZupDeferredQueue::Submit(ZupCommand& command, bool blocking) {
    {
        std::scoped_lock lock(mutex_);
        if (commands_.size() == kMostCommands) return ZupStatus::OutOfHostMemory;
        commands_.push_back(ZupRef<ZupCommand>::Share(&command));
        TellEvent(command, ZupExecution::Queued);
    }
    const Settings& settings = Context().HostDevice().Adapter().GetSettings();
    const bool isImmediate = settings.GetValue(Setting::ZupCommandQueueImmediate) == 1;
    return blocking || isImmediate ? Finish(&command) : ZupStatus::Success;
}

/// Whoever learns that the newest command has failed may free the memory that it names, so it doesn't stay.
ZupStatus ZupDeferredQueue::Finish(const ZupCommand* newest) {
    const auto self = ZupRef<ZupCommandQueue>::Share(this);
    {
        const std::scoped_lock flushing(flushing_);
        const ZupStatus status = Flush();
        if (status != ZupStatus::Success) {
            const std::scoped_lock lock(mutex_);
            std::erase_if(commands_, [&](const Command& command) { return command.Get() == newest; });
            return status;
        }
    }
    return WaitForGpu(*this);
}

/// A command that fails stays, and those behind it, for the next flush. Callbacks may flush as well, and give
/// the last use of the queue back.
ZupStatus ZupDeferredQueue::Flush() {
    const auto self = ZupRef<ZupCommandQueue>::Share(this);
    const std::scoped_lock flushing(flushing_);
    Commands recorded, lost;
    ZupStatus status = ZupStatus::Success;
    while (const Command command = Oldest()) {
        const bool isReady = AwaitEvents(*this, *command);
        if (Oldest().Get() != command.Get()) continue;  // a callback of an awaited event has flushed
        if (!isReady || !Record(*this, *command)) {
            status = ZupStatus::InvalidOperation;
            if (!IsLost(*command)) break;
            Abandon(*command);
            MoveOldest(lost);
            continue;
        }
        MoveOldest(recorded);
        TellEvent(*command, ZupExecution::Submitted);
    }
    if (SubmitToGpu(*this) != ZupStatus::Success) status = ZupStatus::InvalidOperation;
    for (const Command& command : recorded)
        if (!Try([&] { return command->Complete(); })) status = ZupStatus::InvalidOperation;
    return status;
}

void ZupDeferredQueue::Drop() {
    const std::scoped_lock flushing(flushing_);
    Commands lost;
    const std::scoped_lock lock(mutex_);
    lost.swap(commands_);
    for (const Command& command : lost) Abandon(*command);
}

}  // namespace

ZupStatus ZupCommand::Init(ZupCommandQueue& queue, const ZupWaitList& wait, uint32_t commandType) {
    if ((wait.count == 0) != (wait.events == nullptr)) return ZupStatus::InvalidEventWaitList;
    const std::span events(wait.events, wait.count);
    if (!std::ranges::all_of(events, ZupResolve<ZupEvent>)) return ZupStatus::InvalidEventWaitList;
    if (std::ranges::any_of(events, [&](ZupEvent* event) { return &event->Context() != &queue.Context(); }))
        return ZupStatus::InvalidContext;
    for (ZupEvent* const event : events) waitList_.push_back(ZupRef<ZupEvent>::Share(event));
    if (wait.eventOut) event_ = ZupRef<ZupEvent>::Adopt(new ZupEvent(queue, commandType));
    return ZupStatus::Success;
}

ZupResult<ZupCommandQueue> ZupCommandQueue::Create(ZupContext& context, uint64_t properties) {
    if (properties & kImmediate) return ZupRef<ZupCommandQueue>::Adopt(new ZupImmediateQueue(context));
    return ZupRef<ZupCommandQueue>::Adopt(new ZupDeferredQueue(context));
}

ZupStatus ZupSubmit(ZupCommandQueue& queue, ZupCommand& command, const ZupWaitList& wait, bool blocking) {
    const ZupStatus status = queue.Submit(command, blocking);
    if (status == ZupStatus::Success && wait.eventOut && command.Event())
        *wait.eventOut = ZupRef<ZupEvent>::Share(command.Event()).Lend();
    return status;
}

}  // namespace mmd
