#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <list>

#include "compute/context.h"
#include "platform/sync.h"

namespace mmd::compute {

/// Kinds of commands, as events report them to applications. The numbers are OpenCL's.
enum CommandType : uint32_t {
    kRunKernel = 0x11F0,
    kReadBuffer = 0x11F3,
    kWriteBuffer = 0x11F4,
    kCopyBuffer = 0x11F5,
    kReadImage = 0x11F6,
    kWriteImage = 0x11F7,
    kCopyImage = 0x11F8,
    kCopyImageToBuffer = 0x11F9,
    kCopyBufferToImage = 0x11FA,
    kMapBuffer = 0x11FB,
    kMapImage = 0x11FC,
    kUnmap = 0x11FD,
    kCopyBufferRect = 0x1203,
    kFillBuffer = 0x1207,
    kFillImage = 0x1208,
    kTraceAction = 0x4501,  ///< the runtime's own
};

class CommandQueue;
class EventWatch;

/// A list with one queue. An event moves it to its list of waiting queues, which needs no memory.
using WaitingQueue = std::list<Ref<CommandQueue>>;

/// How far a command has come. The numbers are OpenCL's.
enum class Execution : int32_t { Complete = 0, Running = 1, Submitted = 2, Queued = 3 };

/// Tells how far a command of a queue has come, or is signalled by the application itself (user event).
/// Commands can wait for it, and applications can be called back. Several threads may use it.
/// The command's queue sets the status until the GPU has the command (`SetStatus`, `SetStamp`). From then on
/// `RefreshStatus` asks the GPU. If there are callbacks, a thread (`EventWatch`) does so, too, as the
/// application may never look at the event.
class Event final : public Object {
public:
    using Callback = void (*)(void* object, int32_t execution, void* userData);

    /// A callback, and what the application gets with it.
    struct Notice {
        Callback callback = nullptr;
        void* userData = nullptr;
        void* object = nullptr;  ///< what the application knows as the event
        int32_t execution = 0;   ///< an `Execution`; negative: the command won't run

        void Run() const {
            if (callback) callback(object, execution, userData);
        }
    };

    /// When the GPU began and ended the command, in seconds of its clock. 0 until the command is complete.
    struct Times {
        double start = 0;
        double end = 0;
    };

    /// The event of a command in this queue.
    Event(CommandQueue& queue, uint32_t commandType);
    /// A user event.
    explicit Event(Context& context);

    Context& GetContext() const { return context_; }
    /// Null for a user event.
    CommandQueue* GetQueue() const { return queue_.Get(); }

    /// Notes how far the command is, calls the application back, and wakes the queues that wait.
    void SetStatus(Execution execution);
    /// The two parts of SetStatus. A queue notes its commands' status, and calls back once it holds no lock.
    void NoteStatus(Execution execution);
    void CallBack(Execution execution);
    /// Whether the command still waits in its queue.
    bool IsQueued() const;
    /// Asks the GPU whether it is done, and returns how far the command is.
    Execution RefreshStatus();
    /// Submits the command if it is still queued, and returns once it is complete. False if that fails or the
    /// GPU hangs. With `missing`, doesn't wait for the application: at a user event that it has yet to
    /// signal, returns false and stores that event there.
    bool Wait(Ref<Event>* missing = nullptr);
    /// Has `queue` submit what it can once the application signals this event, and leaves the entry empty.
    /// Returns false, and does nothing, if the application has signalled the event already.
    bool AddWaitingQueue(WaitingQueue& queue);

    /// The command will never run, nor will those that wait for it.
    void Abandon();
    bool IsAbandoned() const { return isAbandoned_; }

    /// The command is complete once the GPU has done the batch of commands with this number.
    void SetStamp(uint64_t stamp);
    uint32_t GetCommandType() const;
    void SetCommandType(uint32_t type);
    Times GetTimes();
    /// Has the application called back, once, as soon as the command is at `execution` or beyond. A thread of
    /// the library does that if the application doesn't look at the event itself. For a command that won't
    /// run, the callback gets a negative number. `object`: what it gets as the event; null: this one. Returns
    /// false without that thread: then the callback never comes.
    bool SetCallback(Execution execution, Callback callback, void* userData, void* object = nullptr);

    // For `EventWatch`.

    enum class Progress : uint8_t {
        Waits,  ///< for the application, another command, or the callback that is due
        AtGpu,  ///< the GPU works on the command
        Told,   ///< no callback is left that could still run
    };
    /// Submits the command if it still waits in its queue, and returns how far it is. If `due` gets a
    /// callback, that has to run before anything else.
    Progress CheckProgress(Notice& due);
    /// Takes the callback for `execution` out, as none runs twice: an application may free its data in it.
    Notice TakeCallback(Execution execution) {
        return TakeCallback(execution, static_cast<int32_t>(execution));
    }

private:
    ~Event() override;

    Notice TakeCallback(Execution execution, int32_t told);
    bool HasCallback(Execution execution) const;
    void WakeWatch();
    uint64_t GetStamp() const;

    Context& context_;
    const Ref<CommandQueue> queue_;
    std::atomic<bool> isAbandoned_ = false;
    std::atomic<EventWatch*> watch_ = nullptr;  ///< null until there is a callback
    std::atomic<uint32_t> watchUses_ = 0;       ///< uses of the event by the watch, one for each callback
    bool wasSent_ = false;                      ///< the watch has submitted the command
    mutable platform::Mutex mutex_;             ///< guards everything below
    Execution status_ = Execution::Submitted;   ///< user events begin so, as in OpenCL
    uint32_t commandType_ = 0;
    uint64_t stamp_ = 0;  ///< batch of GPU commands after which the command is complete
    Times times_;
    std::array<Notice, 4> notices_;               ///< by Execution
    std::list<Ref<CommandQueue>> waitingQueues_;  ///< queues that wait for the application's signal
};

}  // namespace mmd::compute
