#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <list>

#include "compute/context.h"
#include "platform/sync.h"

namespace mmd {

class ZupCommandQueue;

/// One queue, in a place among those that an event wakes. Whoever has it needs no memory to go to sleep.
using ZupSleeper = std::list<ZupRef<ZupCommandQueue>>;

/// How far a command has come. Applications know these numbers.
enum class ZupExecution : int32_t { Complete = 0, Running = 1, Submitted = 2, Queued = 3 };

/// Follows one command, or whatever an application signals by it. Several threads may use it.
class ZupEvent final : public ZupObject {
public:
    using Callback = void (*)(void* object, int32_t execution, void* userData);

    /// Seconds of the GPU's clock.
    struct Times {
        double start = 0;
        double end = 0;
    };

    /// The event of a command in this queue.
    ZupEvent(ZupCommandQueue& queue, uint32_t commandType);
    /// One that the application completes.
    explicit ZupEvent(ZupContext& context);

    ZupContext& Context() const { return context_; }
    /// Null for an application's own event.
    ZupCommandQueue* Queue() const { return queue_.Get(); }

    /// Tells whoever wants to know.
    void SetStatus(ZupExecution execution);
    /// For a command that its queue takes or sends. The queue calls back once it holds no lock.
    void NoteStatus(ZupExecution execution);
    void CallBack(ZupExecution execution);
    /// Its command waits in a queue.
    bool IsQueued() const;
    /// Looks whether the GPU is done, and tells how far the command is now.
    ZupExecution RefreshStatus();
    /// Returns once the command is complete. Sends it if it still waits in its queue. False when that fails
    /// or the GPU hangs. With `missing` it doesn't wait for the application, but names the event there that
    /// this has yet to signal.
    bool Wait(ZupRef<ZupEvent>* missing = nullptr);
    /// Once the application has signalled the event, the queue sends what it can. False: it has already.
    bool Wake(ZupSleeper& queue);

    /// The command will never run, and neither will those that wait for it.
    void Abandon() { isAbandoned_ = true; }
    bool IsAbandoned() const { return isAbandoned_; }

    /// The batch of GPU commands after which the command is complete.
    void SetStamp(uint64_t stamp);
    uint32_t GetCommandType() const;
    void SetCommandType(uint32_t type);
    Times GetTimes();
    /// Runs once, when the event gets there or is next looked at. A null `object` stands for the event.
    void SetCallback(ZupExecution execution, Callback callback, void* userData, void* object = nullptr);

private:
    ~ZupEvent() override;

    struct Handler {
        Callback callback = nullptr;
        void* userData = nullptr;
        void* object = nullptr;
    };

    ZupContext& context_;
    const ZupRef<ZupCommandQueue> queue_;
    std::atomic<bool> isAbandoned_ = false;
    mutable platform::Mutex mutex_;  ///< guards everything below
    ZupExecution status_ = ZupExecution::Submitted;
    uint32_t commandType_ = 0;
    uint64_t stamp_ = 0;
    Times times_;
    std::array<Handler, 4> handlers_;
    std::list<ZupRef<ZupCommandQueue>> sleepers_;  ///< queues that wait for the application's signal
};

}  // namespace mmd
