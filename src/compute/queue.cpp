#include "compute/queue.h"

#include <algorithm>
#include <mutex>
#include <new>

#include "gpu/command_scope.h"
#include "gpu/instruments/gpu_timestamps.h"
#include "gpu/instruments/perf_monitor.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/settings.h"

// Queues of applications' commands. A command first waits for events: of other commands, maybe in other
// queues, or of the application. Then its GPU work is recorded, and submitted together with that of others. A
// command is lost if what it works on has ended; then those that wait for it are lost, too.

namespace mmd::compute {
namespace {

/// Submits what the device has recorded. Fails if the host doesn't let the GPU run it.
CallStatus SubmitToGpu(const CommandQueue& queue) {
    const std::scoped_lock recording(queue.GetContext().HostDevice().GraphicsLock());
    GpuDevice& device = queue.GetContext().HostDevice();
    const CommandLossWatch watch;  // notices commands that don't get to the GPU
    device.MainWriter()->SubmitCommitted();
    return watch.FailIfLost(Status::Ok) == Status::Ok ? CallStatus::Success : CallStatus::InvalidOperation;
}

/// Waits for the events of the command. `missing` as in Event::Wait.
bool AwaitEvents(const CommandQueue& queue, const Command& command, Ref<Event>* missing = nullptr) {
    if (!command.GetWaitList().empty()) SubmitToGpu(queue);  // they may need what this queue has recorded
    return std::ranges::all_of(command.GetWaitList(),
                               [&](const auto& event) { return event->Wait(missing); });
}

/// Runs a step of a command, and counts a lack of memory as its failure.
template <typename Step>
bool Try(Step step) {
    try {
        return step();
    } catch (const std::bad_alloc&) {
        return false;
    }
}

const GpuTimestamps* TimestampsOf(const GpuDevice& device) { return device.GetPerfMonitor().Timestamps(); }

/// Records the command's GPU work, and tells its event after which batch it is done. Work of the CPU is done
/// at once, and gets the time of the newest batch that the GPU has done.
bool Record(const CommandQueue& queue, Command& command) {
    if (!Try([&] { return command.Execute(); })) return false;
    const GpuTimestamps* const timestamps = TimestampsOf(queue.GetContext().HostDevice());
    if (command.GetEvent() && timestamps)
        command.GetEvent()->SetStamp(command.GetBatch() != 0 ? command.GetBatch() : timestamps->NewestDone());
    return true;
}

/// Whether the command can never run: what it works on has ended, or it waits for a command that won't run.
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

/// Records each command as it comes, and waits for its events before.
class ImmediateQueue final : public CommandQueue {
public:
    using CommandQueue::CommandQueue;

    /// Records the command once its events are complete. It is only submitted at once if it has to return
    /// surfaces to the host's applications, else with the next flush. Blocking commands copy or map memory.
    /// They needn't wait here, as the CPU has done that when `Record` returns. A recorded command counts
    /// as `Submitted`, as the device's next submission has it. `Finish` waits for the newest noted batch.
    CallStatus Submit(Command& command, bool /*blocking*/) override {
        if (!AwaitEvents(*this, command) || !Record(*this, command)) return CallStatus::InvalidOperation;
        NoteBatch(command);
        TellEvent(command, Execution::Submitted);
        if (!command.UsesSharedSurfaces()) return CallStatus::Success;
        const CallStatus status = SubmitToGpu(*this);
        return Try([&] { return command.ReturnSurfaces(); }) ? status : CallStatus::InvalidOperation;
    }
    CallStatus Flush() override { return SubmitToGpu(*this); }
    CallStatus Finish() override {
        const CallStatus status = Flush();
        return status == CallStatus::Success ? WaitForGpu() : status;
    }
    bool Defers() const override { return false; }
};

/// Keeps commands until a flush. Several threads may use the queue, and each of them may submit what waits.
/// None holds a lock while it waits for an event, as commands of two queues may wait for each other's.
/// `Send` takes the commands in two steps: `SendOldest` records the GPU work of one and moves it from
/// `commands_` to `recorded_`. `SubmitRecorded` then submits all of that list to the GPU.
class DeferredQueue final : public CommandQueue {
public:
    using CommandQueue::CommandQueue;

    CallStatus Submit(Command& command, bool blocking) override;
    CallStatus Flush() override { return Send(nullptr, nullptr); }
    void SubmitUntil(const Event& last, Ref<Event>* missing) override { Send(&last, missing); }
    CallStatus SubmitReady(WaitingQueue& self) override;
    CallStatus Finish() override { return Finish(nullptr); }
    bool Defers() const override { return true; }
    void Drop() override;

private:
    using CommandRef = Ref<Command>;
    using Commands = std::list<CommandRef>;

    static constexpr size_t kMostCommands = 2047;  // that wait for a flush

    /// The oldest command that waits for a flush, or null.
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
    void SubmitRecorded();
    CallStatus Finish(const Command* newest);

    // One thread can record commands while another one submits: no thread holds the first two locks together.
    platform::Mutex sending_;             ///< held while commands are recorded or dropped
    platform::Mutex submitting_;          ///< held while recorded commands are submitted
    platform::Mutex mutex_;               ///< guards the lists themselves, and is locked after the others
    Commands commands_;                   ///< commands that wait for a flush, the oldest first
    Commands recorded_;                   ///< commands that are recorded, but not submitted yet
    std::atomic<uint32_t> failures_ = 0;  ///< a `Send` in which it grows fails
};

/// Adds the command. Blocking ones, or all with the setting, are flushed at once.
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

/// Flushes the queue and waits for the GPU. On failure removes `newest`: its caller may then free its memory.
CallStatus DeferredQueue::Finish(const Command* newest) {
    const auto self = Ref<CommandQueue>::Share(this);
    const CallStatus status = Flush();
    if (status == CallStatus::Success) return WaitForGpu();
    const std::scoped_lock sending(sending_);
    const std::scoped_lock lock(mutex_);
    std::erase_if(commands_, [&](const CommandRef& command) { return command.Get() == newest; });
    return status;
}

/// Records and submits the commands up to that of `last`, or all. One that fails stays for the next time, and
/// so do those after it. Callbacks may send as well, and release the last other use of the queue. Failures on
/// other threads count, too, as these may have taken commands that this call had to send.
CallStatus DeferredQueue::Send(const Event* last, Ref<Event>* missing) {
    const auto self = Ref<CommandQueue>::Share(this);
    const uint32_t failures = failures_;
    while (const CommandRef command = Oldest()) {
        if (last && !last->IsQueued()) break;
        const bool isReady = AwaitEvents(*this, *command, missing);
        if (missing && *missing) break;
        if (!SendOldest(*command, isReady)) break;
    }
    SubmitRecorded();
    return failures_ == failures ? CallStatus::Success : CallStatus::InvalidOperation;
}

/// Records the oldest command, or drops it if it is lost. Returns false if it can't be recorded now. Does
/// nothing if another thread has been faster. `isReady`: whether the wait for the command's events succeeded.
bool DeferredQueue::SendOldest(Command& command, bool isReady) {
    Commands lost;  // released after the lock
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
        MoveOldest(recorded_);
    }
    if (command.GetEvent()) command.GetEvent()->CallBack(Execution::Submitted);
    return true;
}

/// Submits what is recorded, also by other threads. Then each command returns the surfaces that it shares
/// with the host's applications.
void DeferredQueue::SubmitRecorded() {
    const std::scoped_lock submitting(submitting_);
    Commands recorded;
    {
        const std::scoped_lock lock(mutex_);
        recorded.swap(recorded_);
    }
    if (SubmitToGpu(*this) != CallStatus::Success) ++failures_;
    for (const CommandRef& command : recorded) {
        if (!Try([&] { return command->ReturnSurfaces(); })) ++failures_;
    }
}

/// Submits what needn't wait for the application. The first event that it has yet to signal takes `self`
/// over, and sends the rest later. If the application has signalled that event meanwhile, tries again.
CallStatus DeferredQueue::SubmitReady(WaitingQueue& self) {
    for (;;) {
        Ref<Event> missing;
        const CallStatus status = Send(nullptr, &missing);
        // After a failure, or if no event can take `self`, only the application can send the remaining
        // commands. If it has released the queue, drop them: their events would keep the queue for ever.
        const bool isStuck = missing ? self.empty() : status != CallStatus::Success;
        if (isStuck && !HasApplicationUses()) Drop();
        if (!missing || self.empty() || missing->AddWaitingQueue(self)) return status;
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

/// Keeps the newest batch that has work of this queue.
void CommandQueue::NoteBatch(const Command& command) {
    uint64_t newest = newestBatch_;
    while (newest < command.GetBatch() && !newestBatch_.compare_exchange_weak(newest, command.GetBatch())) {
    }
}

/// Waits until the GPU has done the newest batch with work of this queue. Fails if the GPU hangs.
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

CallStatus SubmitReady(CommandQueue& queue) {
    WaitingQueue self{Ref<CommandQueue>::Share(&queue)};
    return queue.SubmitReady(self);
}

CallStatus Submit(CommandQueue& queue, Command& command, const WaitList& wait, bool blocking) {
    const CallStatus status = queue.Submit(command, blocking);
    if (status == CallStatus::Success && wait.eventOut && command.GetEvent())
        *wait.eventOut = Ref<Event>::Share(command.GetEvent()).GiveToApplication();
    return status;
}

}  // namespace mmd::compute
