#include "compute/queue.h"

#include <algorithm>
#include <atomic>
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

bool AwaitEvents(const ZupCommandQueue& queue, const ZupCommand& command,
                 ZupRef<ZupEvent>* missing = nullptr) {
    if (!command.WaitList().empty()) SubmitToGpu(queue);  // they may wait for what this queue recorded
    return std::ranges::all_of(command.WaitList(), [&](const auto& event) { return event->Wait(missing); });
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

/// Several threads may use it, and each of them may send what waits. None holds a lock while it waits for an
/// event: commands of two queues may wait for each other's.
class ZupDeferredQueue final : public ZupCommandQueue {
public:
    using ZupCommandQueue::ZupCommandQueue;

    ZupStatus Submit(ZupCommand& command, bool blocking) override;
    ZupStatus Flush() override { return Send(nullptr, nullptr); }
    void SendUntil(const ZupEvent& last, ZupRef<ZupEvent>* missing) override { Send(&last, missing); }
    void SendReady(ZupSleeper& self) override;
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
    ZupStatus Send(const ZupEvent* last, ZupRef<ZupEvent>* missing);
    bool SendOldest(ZupCommand& command, bool isReady);
    void Complete();
    ZupStatus Finish(const ZupCommand* newest);

    platform::Mutex sending_;     ///< held by whoever takes commands out
    platform::Mutex completing_;  ///< held by whoever brings back what sent commands wrote
    platform::Mutex mutex_;       ///< guards the lists themselves
    Commands commands_;
    Commands sent_;                       ///< not completed yet
    std::atomic<uint32_t> failures_ = 0;  ///< whoever sends something meanwhile hears of them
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
    const ZupStatus status = Flush();
    if (status == ZupStatus::Success) return WaitForGpu(*this);
    const std::scoped_lock sending(sending_);
    const std::scoped_lock lock(mutex_);
    std::erase_if(commands_, [&](const Command& command) { return command.Get() == newest; });
    return status;
}

/// A command that fails stays, and those behind it, for the next time. Callbacks may send as well, and give
/// the last use of the queue back.
ZupStatus ZupDeferredQueue::Send(const ZupEvent* last, ZupRef<ZupEvent>* missing) {
    const auto self = ZupRef<ZupCommandQueue>::Share(this);
    const uint32_t failures = failures_;
    while (const Command command = Oldest()) {
        if (last && !last->IsQueued()) break;
        const bool isReady = AwaitEvents(*this, *command, missing);
        if (missing && *missing) break;
        if (!SendOldest(*command, isReady)) break;
    }
    Complete();
    return failures_ == failures ? ZupStatus::Success : ZupStatus::InvalidOperation;
}

/// False when the command can't be sent now. Does nothing if another thread has been faster.
bool ZupDeferredQueue::SendOldest(ZupCommand& command, bool isReady) {
    Commands lost;
    {
        const std::scoped_lock sending(sending_);
        if (Oldest().Get() != &command) return true;
        if (!isReady || !Record(*this, command)) {
            ++failures_;
            if (!IsLost(command)) return false;
            Abandon(command);
            MoveOldest(lost);
            return true;
        }
        if (command.Event()) command.Event()->NoteStatus(ZupExecution::Submitted);
        MoveOldest(sent_);
    }
    if (command.Event()) command.Event()->CallBack(ZupExecution::Submitted);
    return true;
}

/// Returns when everything that has been sent is back, also by other threads.
void ZupDeferredQueue::Complete() {
    const std::scoped_lock completing(completing_);
    Commands sent;
    {
        const std::scoped_lock lock(mutex_);
        sent.swap(sent_);
    }
    if (SubmitToGpu(*this) != ZupStatus::Success) ++failures_;
    for (const Command& command : sent)
        if (!Try([&] { return command->Complete(); })) ++failures_;
}

void ZupDeferredQueue::SendReady(ZupSleeper& self) {
    for (;;) {
        ZupRef<ZupEvent> missing;
        const ZupStatus status = Send(nullptr, &missing);
        // Commands that can't be sent would keep the queue by their events.
        const bool isStuck = missing ? self.empty() : status != ZupStatus::Success;
        if (isStuck && !IsLent()) Drop();
        if (!missing || self.empty() || missing->Wake(self)) return;
    }
}

void ZupDeferredQueue::Drop() {
    Commands lost;
    const std::scoped_lock sending(sending_);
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
