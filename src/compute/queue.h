#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

#include "compute/context.h"
#include "compute/event.h"

namespace mmd::compute {

/// What the caller of an enqueue operation wants beside the command itself.
struct WaitList {
    uint32_t count = 0;
    Event* const* events = nullptr;
    Event** eventOut = nullptr;  ///< gets the command's event with a use of its own; may be null
};

/// Something to do in the order of a queue.
class Command : public Object {
public:
    /// Takes over what to wait for and makes the event. Called once, before the command is submitted.
    CallStatus Init(CommandQueue& queue, const WaitList& wait, uint32_t commandType);

    /// Records the GPU work.
    virtual bool Execute() = 0;
    /// Runs once the work has been submitted; false when what it wrote is lost. A queue that doesn't defer
    /// only submits for commands that want it.
    virtual bool Complete() { return true; }
    virtual bool WantsCompletion() const { return false; }
    /// Whether no flush will ever run it: what it works on has gone.
    virtual bool IsLost() const { return false; }

    /// The batch of GPU commands after which it is done; 0 where none of them is its own.
    uint64_t GetBatch() const { return batch_; }

    std::span<const Ref<Event>> GetWaitList() const { return waitList_; }
    Event* GetEvent() const { return event_.Get(); }

protected:
    /// `object` is what the command works on.
    explicit Command(Object& object) : Object(&object) {}

    /// What the device has recorded last is the command's. Only under the graphics lock.
    void NoteBatch(GpuDevice& device);

private:
    uint64_t batch_ = 0;
    std::vector<Ref<Event>> waitList_;
    Ref<Event> event_;
};

/// Runs commands in order.
class CommandQueue : public Object {
public:
    /// Of the properties: commands are recorded as they come, not at the next flush.
    static constexpr uint64_t kImmediate = 0x10000;

    static Result<CommandQueue> Create(Context& context, uint64_t properties);

    Context& GetContext() const { return context_; }

    virtual CallStatus Submit(Command& command, bool blocking) = 0;
    /// Sends all commands, each as soon as it has what it waits for.
    virtual CallStatus Flush() = 0;
    /// Sends the event's command and those before it. With `missing` it waits for nothing that the
    /// application has yet to signal, but names that event there.
    virtual void SendUntil(const Event& /*last*/, Ref<Event>* /*missing*/) {}
    /// Sends what needs no signal from the application. The rest goes out when the signals come, and `self`,
    /// which holds this queue, is empty then. If it was empty before, the rest stays, or is lost once no
    /// application has the queue.
    virtual CallStatus SendReady(Sleeper& /*self*/) { return Flush(); }
    /// Returns once everything is done.
    virtual CallStatus Finish() = 0;
    /// Whether commands wait for a flush. They then need copies of what their callers may change.
    virtual bool Defers() const = 0;
    /// Forgets what waits for a flush.
    virtual void Drop() {}

protected:
    explicit CommandQueue(Context& context) : Object(&context), context_(context) {}

    void NoteBatch(const Command& command);
    /// Returns once the GPU has done what this queue has sent, whatever others have told it since.
    CallStatus WaitForGpu() const;

    Context& context_;

private:
    std::atomic<uint64_t> newestBatch_ = 0;
};

/// For applications, which may be about to signal what their commands wait for.
CallStatus SendReady(CommandQueue& queue);

/// The end of every enqueue operation: submits the command and hands its event out.
CallStatus Submit(CommandQueue& queue, Command& command, const WaitList& wait, bool blocking = false);

}  // namespace mmd::compute
