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
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/settings.h"

namespace mmd::compute {
namespace {

/// Fails when the host doesn't let the GPU run what was recorded.
CallStatus SubmitToGpu(const CommandQueue& queue) {
    const std::scoped_lock recording(queue.GetContext().HostDevice().GraphicsLock());
    GpuDevice& device = queue.GetContext().HostDevice();
    const SequenceWatch watch;
    device.MainWriter()->SubmitAndTime();
    return watch.Judge(Status::Ok) == Status::Ok ? CallStatus::Success : CallStatus::InvalidOperation;
}

bool AwaitEvents(const CommandQueue& queue, const Command& command, Ref<Event>* missing = nullptr) {
    if (!command.GetWaitList().empty()) SubmitToGpu(queue);  // they may wait for what this queue recorded
    return std::ranges::all_of(command.GetWaitList(),
                               [&](const auto& event) { return event->Wait(missing); });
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

const GpuTimestamps* TimestampsOf(const GpuDevice& device) { return device.GetPerfMonitor().Timestamps(); }

/// What the CPU has done is done. Its times are those of the GPU's last work.
bool Record(const CommandQueue& queue, Command& command) {
    if (!Try([&] { return command.Execute(); })) return false;
    const GpuTimestamps* const timestamps = TimestampsOf(queue.GetContext().HostDevice());
    if (command.GetEvent() && timestamps)
        command.GetEvent()->SetStamp(command.GetBatch() != 0 ? command.GetBatch() : timestamps->NewestDone());
    return true;
}

/// What waits for a lost command is lost, too.
bool IsLost(const Command& command) {
    return command.IsLost() ||
           std::ranges::any_of(command.GetWaitList(), [](const auto& event) { return event->IsAbandoned(); });
}

void Abandon(const Command& command) {
    if (command.GetEvent()) command.GetEvent()->Abandon();
}

void TellEvent(Command& command, Execution execution) {
    if (command.GetEvent()) command.GetEvent()->SetStatus(execution);
}

class ImmediateQueue final : public CommandQueue {
public:
    using CommandQueue::CommandQueue;

    CallStatus Submit(Command& command, bool /*blocking*/) override {
        if (!AwaitEvents(*this, command) || !Record(*this, command)) return CallStatus::InvalidOperation;
        NoteBatch(command);
        TellEvent(command, Execution::Submitted);
        if (!command.WantsCompletion()) return CallStatus::Success;
        const CallStatus status = SubmitToGpu(*this);
        const bool isBack = Try([&] { return command.Complete(); });
        NoteBatch(command);
        return isBack ? status : CallStatus::InvalidOperation;
    }
    CallStatus Flush() override { return SubmitToGpu(*this); }
    CallStatus Finish() override {
        const CallStatus status = Flush();
        return status == CallStatus::Success ? WaitForGpu() : status;
    }
    bool Defers() const override { return false; }
};

/// Several threads may use it, and each of them may send what waits. None holds a lock while it waits for an
/// event: commands of two queues may wait for each other's.
class DeferredQueue final : public CommandQueue {
public:
    using CommandQueue::CommandQueue;

    CallStatus Submit(Command& command, bool blocking) override;
    CallStatus Flush() override { return Send(nullptr, nullptr); }
    void SendUntil(const Event& last, Ref<Event>* missing) override { Send(&last, missing); }
    CallStatus SendReady(Sleeper& self) override;
    CallStatus Finish() override { return Finish(nullptr); }
    bool Defers() const override { return true; }
    void Drop() override;

private:
    using CommandRef = Ref<Command>;
    using Commands = std::list<CommandRef>;

    static constexpr size_t kMostCommands = 2047;

    /// Null when there is none.
    CommandRef Oldest() {
        const std::scoped_lock lock(mutex_);
        return commands_.empty() ? nullptr : commands_.front();
    }
    void MoveOldest(Commands& to) {
        const std::scoped_lock lock(mutex_);
        to.splice(to.end(), commands_, commands_.begin());
    }
    CallStatus Send(const Event* last, Ref<Event>* missing);
    bool SendOldest(Command& command, bool isReady);
    void Complete();
    CallStatus Finish(const Command* newest);

    platform::Mutex sending_;     ///< held by whoever takes commands out
    platform::Mutex completing_;  ///< held by whoever brings back what sent commands wrote
    platform::Mutex mutex_;       ///< guards the lists themselves
    Commands commands_;
    Commands sent_;                       ///< not completed yet
    std::atomic<uint32_t> failures_ = 0;  ///< a `Send` during which it grows fails
};

CallStatus DeferredQueue::Submit(Command& command, bool blocking) {
    {
        std::scoped_lock lock(mutex_);
        if (commands_.size() == kMostCommands) return CallStatus::OutOfHostMemory;
        commands_.push_back(Ref<Command>::Share(&command));
        TellEvent(command, Execution::Queued);
    }
    const Settings& settings = SettingsOf(GetContext().HostDevice());
    const bool isImmediate = settings.GetValue(Setting::ZupCommandQueueImmediate) == 1;
    return blocking || isImmediate ? Finish(&command) : CallStatus::Success;
}

/// Whoever learns that the newest command has failed may free the memory that it names, so it doesn't stay.
CallStatus DeferredQueue::Finish(const Command* newest) {
    const auto self = Ref<CommandQueue>::Share(this);
    const CallStatus status = Flush();
    if (status == CallStatus::Success) return WaitForGpu();
    const std::scoped_lock sending(sending_);
    const std::scoped_lock lock(mutex_);
    std::erase_if(commands_, [&](const CommandRef& command) { return command.Get() == newest; });
    return status;
}

/// A command that fails stays, and those behind it, for the next time. Callbacks may send as well, and give
/// the last use of the queue back.
CallStatus DeferredQueue::Send(const Event* last, Ref<Event>* missing) {
    const auto self = Ref<CommandQueue>::Share(this);
    const uint32_t failures = failures_;
    while (const CommandRef command = Oldest()) {
        if (last && !last->IsQueued()) break;
        const bool isReady = AwaitEvents(*this, *command, missing);
        if (missing && *missing) break;
        if (!SendOldest(*command, isReady)) break;
    }
    Complete();
    return failures_ == failures ? CallStatus::Success : CallStatus::InvalidOperation;
}

/// False when the command can't be sent now. Does nothing if another thread has been faster.
bool DeferredQueue::SendOldest(Command& command, bool isReady) {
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
        NoteBatch(command);
        if (command.GetEvent()) command.GetEvent()->NoteStatus(Execution::Submitted);
        MoveOldest(sent_);
    }
    if (command.GetEvent()) command.GetEvent()->CallBack(Execution::Submitted);
    return true;
}

/// Returns when everything that has been sent is back, also by other threads.
void DeferredQueue::Complete() {
    const std::scoped_lock completing(completing_);
    Commands sent;
    {
        const std::scoped_lock lock(mutex_);
        sent.swap(sent_);
    }
    if (SubmitToGpu(*this) != CallStatus::Success) ++failures_;
    for (const CommandRef& command : sent) {
        if (!Try([&] { return command->Complete(); })) ++failures_;
        NoteBatch(*command);
    }
}

CallStatus DeferredQueue::SendReady(Sleeper& self) {
    for (;;) {
        Ref<Event> missing;
        const CallStatus status = Send(nullptr, &missing);
        // Commands that can't be sent would keep the queue by their events.
        const bool isStuck = missing ? self.empty() : status != CallStatus::Success;
        if (isStuck && !IsLent()) Drop();
        if (!missing || self.empty() || missing->Wake(self)) return status;
    }
}

void DeferredQueue::Drop() {
    Commands lost;
    const std::scoped_lock sending(sending_);
    const std::scoped_lock lock(mutex_);
    lost.swap(commands_);
    for (const CommandRef& command : lost) Abandon(*command);
}

}  // namespace

void Command::NoteBatch(GpuDevice& device) {
    const GpuTimestamps* const timestamps = TimestampsOf(device);
    batch_ = timestamps ? timestamps->Newest() : 0;
}

void CommandQueue::NoteBatch(const Command& command) {
    uint64_t newest = newestBatch_;
    while (newest < command.GetBatch() && !newestBatch_.compare_exchange_weak(newest, command.GetBatch())) {
    }
}

CallStatus CommandQueue::WaitForGpu() const {
    constexpr platform::ms kHungGpu{10000};
    const GpuTimestamps* const timestamps = TimestampsOf(context_.HostDevice());
    const bool isDone = !timestamps || timestamps->WaitUntilDone(newestBatch_, kHungGpu);
    return isDone ? CallStatus::Success : CallStatus::OutOfResources;
}

CallStatus Command::Init(CommandQueue& queue, const WaitList& wait, uint32_t commandType) {
    if ((wait.count == 0) != (wait.events == nullptr)) return CallStatus::InvalidEventWaitList;
    const std::span events(wait.events, wait.count);
    if (!std::ranges::all_of(events, Resolve<Event>)) return CallStatus::InvalidEventWaitList;
    if (std::ranges::any_of(events,
                            [&](Event* event) { return &event->GetContext() != &queue.GetContext(); }))
        return CallStatus::InvalidContext;
    for (Event* const event : events) waitList_.push_back(Ref<Event>::Share(event));
    if (wait.eventOut) event_ = Ref<Event>::Adopt(new Event(queue, commandType));
    return CallStatus::Success;
}

Result<CommandQueue> CommandQueue::Create(Context& context, uint64_t properties) {
    if (properties & kImmediate) return Ref<CommandQueue>::Adopt(new ImmediateQueue(context));
    return Ref<CommandQueue>::Adopt(new DeferredQueue(context));
}

CallStatus SendReady(CommandQueue& queue) {
    Sleeper self{Ref<CommandQueue>::Share(&queue)};
    return queue.SendReady(self);
}

CallStatus Submit(CommandQueue& queue, Command& command, const WaitList& wait, bool blocking) {
    const CallStatus status = queue.Submit(command, blocking);
    if (status == CallStatus::Success && wait.eventOut && command.GetEvent())
        *wait.eventOut = Ref<Event>::Share(command.GetEvent()).Lend();
    return status;
}

}  // namespace mmd::compute
