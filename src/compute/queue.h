#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

#include "compute/context.h"
#include "compute/event.h"

namespace mmd::compute {

/// The events that a command has to wait for, and where the application wants the command's own.
struct WaitList {
    uint32_t count = 0;
    Event* const* events = nullptr;
    Event** eventOut = nullptr;  ///< gets the command's event, with a use of its own; may be null
};

/// Something to do in the order of a queue.
class Command : public Object {
public:
    /// Stores what to wait for and makes the event. Has to be called once, before the command is submitted.
    CallStatus Init(CommandQueue& queue, const WaitList& wait, uint32_t commandType);

    /// Records the command's GPU work. Returns false if that fails.
    virtual bool Execute() = 0;
    /// Called once the GPU work has been submitted: gives surfaces back that the host's applications see,
    /// too. Returns false if what the command has written there is lost.
    virtual bool ReturnSurfaces() { return true; }
    /// Whether there are such surfaces. Immediate queues submit these commands at once, others with a flush.
    virtual bool UsesSharedSurfaces() const { return false; }
    /// Whether the command can never run, as what it works on has ended.
    virtual bool IsLost() const { return false; }

    /// Number of the batch of GPU commands after which the command is done. 0 if it has none of its own.
    uint64_t GetBatch() const { return batch_; }

    std::span<const Ref<Event>> GetWaitList() const { return waitList_; }
    Event* GetEvent() const { return event_.Get(); }

protected:
    /// `object`: what the command works on, and keeps.
    explicit Command(Object& object) : Object(&object) {}

    /// The newest batch of the device has the command's GPU work. Only under the graphics lock.
    void NoteBatch(GpuDevice& device);

private:
    uint64_t batch_ = 0;
    std::vector<Ref<Event>> waitList_;
    Ref<Event> event_;
};

/// Runs commands in order. An immediate queue records their GPU work as they come, a deferred one at a flush.
class CommandQueue : public Object {
public:
    static constexpr uint64_t kImmediate = 0x10000;  ///< The property of immediate queues.

    static Result<CommandQueue> Create(Context& context, uint64_t properties);

    Context& GetContext() const { return context_; }

    virtual CallStatus Submit(Command& command, bool blocking) = 0;
    /// Submits all commands, each once the events that it waits for are complete.
    virtual CallStatus Flush() = 0;
    /// Submits the commands up to that of the event `last`. With `missing`, doesn't wait for the application:
    /// stops at a user event that it has yet to signal, and stores that there.
    virtual void SubmitUntil(const Event& /*last*/, Ref<Event>* /*missing*/) {}
    /// Submits all commands that needn't wait for the application. The others follow when it signals the
    /// event that they wait for. That event takes over `self`, an entry with this queue, and leaves it empty.
    /// Callers without memory for an entry pass an empty one: then the other commands stay in the queue, or
    /// are dropped if no application has the queue any more.
    virtual CallStatus SubmitReady(WaitingQueue& /*self*/) { return Flush(); }
    /// Returns once the GPU has done all commands.
    virtual CallStatus Finish() = 0;
    /// Whether commands wait for a flush. These need copies of what their callers may change.
    virtual bool Defers() const = 0;
    /// Forgets all commands that wait for a flush.
    virtual void Drop() {}

protected:
    explicit CommandQueue(Context& context) : Object(&context), context_(context) {}

    void NoteBatch(const Command& command);
    /// Returns once the GPU has done the commands of this queue, whatever other queues have submitted since.
    CallStatus WaitForGpu() const;

    Context& context_;

private:
    std::atomic<uint64_t> newestBatch_ = 0;
};

/// As CommandQueue::SubmitReady, for applications. They may be about to signal what their commands wait for.
CallStatus SubmitReady(CommandQueue& queue);

/// Submits the command and hands its event to the application. Every enqueue operation ends with this.
CallStatus Submit(CommandQueue& queue, Command& command, const WaitList& wait, bool blocking = false);

}  // namespace mmd::compute
