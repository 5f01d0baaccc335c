#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <list>

#include "compute/context.h"
#include "platform/sync.h"

namespace mmd::compute {

class CommandQueue;
class EventWatch;

/// One queue, in a place among those that an event wakes. Whoever has it needs no memory to go to sleep.
using Sleeper = std::list<Ref<CommandQueue>>;

/// How far a command has come. Applications know these numbers.
enum class Execution : int32_t { Complete = 0, Running = 1, Submitted = 2, Queued = 3 };

/// Follows one command, or whatever an application signals by it. Several threads may use it.
class Event final : public Object {
public:
    using Callback = void (*)(void* object, int32_t execution, void* userData);

    /// Seconds of the GPU's clock.
    struct Times {
        double start = 0;
        double end = 0;
    };

    /// The event of a command in this queue.
    Event(CommandQueue& queue, uint32_t commandType);
    /// One that the application completes.
    explicit Event(Context& context);

    Context& GetContext() const { return context_; }
    /// Null for an application's own event.
    CommandQueue* GetQueue() const { return queue_.Get(); }

    /// Tells whoever wants to know.
    void SetStatus(Execution execution);
    /// For a command that its queue takes or sends. The queue calls back once it holds no lock.
    void NoteStatus(Execution execution);
    void CallBack(Execution execution);
    /// Its command waits in a queue.
    bool IsQueued() const;
    /// Looks whether the GPU is done, and tells how far the command is now.
    Execution RefreshStatus();
    /// Returns once the command is complete. Sends it if it still waits in its queue. False when that fails
    /// or the GPU hangs. With `missing` it doesn't wait for the application, but names the event there that
    /// this has yet to signal.
    bool Wait(Ref<Event>* missing = nullptr);
    /// Once the application has signalled the event, the queue sends what it can. False: it has already.
    bool Wake(Sleeper& queue);

    /// The command will never run, and neither will those that wait for it.
    void Abandon();
    bool IsAbandoned() const { return isAbandoned_; }

    /// The batch of GPU commands after which the command is complete.
    void SetStamp(uint64_t stamp);
    uint32_t GetCommandType() const;
    void SetCommandType(uint32_t type);
    Times GetTimes();
    /// Runs once, as soon as the event gets there or has passed, on a thread of the library's if nobody looks
    /// at it. Applications also hear of a command that won't run, by a negative number. A null `object`
    /// stands for the event.
    void SetCallback(Execution execution, Callback callback, void* userData, void* object = nullptr);
    /// What an application is to hear.
    struct Notice {
        Callback callback = nullptr;
        void* userData = nullptr;
        void* object = nullptr;
        int32_t execution = 0;

        void Tell() const {
            if (callback) callback(object, execution, userData);
        }
    };
    enum class Progress : uint8_t { Waits, AtGpu, Told };
    /// For that thread: sends the command if it still waits in its queue, and tells how far it is. It has to
    /// tell the application first if there is a notice for it.
    Progress CheckProgress(Notice& due);
    /// An application may free its data in a callback, so none runs twice.
    Notice Take(Execution execution) { return Take(execution, static_cast<int32_t>(execution)); }

private:
    ~Event() override;

    Notice Take(Execution execution, int32_t told);
    bool HasCallback(Execution execution) const;
    void WakeWatch();

    Context& context_;
    const Ref<CommandQueue> queue_;
    std::atomic<bool> isAbandoned_ = false;
    std::atomic<EventWatch*> watch_ = nullptr;  ///< once there is a callback
    bool wasSent_ = false;                      ///< by the watch
    mutable platform::Mutex mutex_;             ///< guards everything below
    Execution status_ = Execution::Submitted;
    uint32_t commandType_ = 0;
    uint64_t stamp_ = 0;
    Times times_;
    std::array<Notice, 4> notices_;
    std::list<Ref<CommandQueue>> sleepers_;  ///< queues that wait for the application's signal
};

}  // namespace mmd::compute
