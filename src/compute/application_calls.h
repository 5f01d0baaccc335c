#pragma once

#include <atomic>
#include <cstdint>
#include <list>

#include "compute/event.h"
#include "mmd/host_handle.h"
#include "platform/sync.h"

namespace mmd::compute {

/// The calls that applications make through one handle, on several threads. Their callbacks may end anything,
/// the device included.
class ApplicationCalls {
public:
    ApplicationCalls(Ticket handle, const GpuDevice& device);
    ApplicationCalls(const ApplicationCalls&) = delete;
    ApplicationCalls& operator=(const ApplicationCalls&) = delete;
    /// Returns once no other thread is in a call or its callback. Waits for the application are cancelled.
    ~ApplicationCalls();

    /// Lives while the host passes a call on, from before it looks for the handle: that can't end in between.
    class Call {
    public:
        explicit Call(Ticket handle);
        Call(const Call&) = delete;
        Call& operator=(const Call&) = delete;
        ~Call();

    private:
        friend ApplicationCalls;

        struct Due {
            Ref<Event> event;
            Execution execution;
        };

        void CallBack();
        void Leave();

        ApplicationCalls* calls_ = nullptr;  ///< null for other handles, and once they have ended in a callback
        Call* const outer_;
        std::list<Due> due_, running_;
    };

    /// In a call: answers what the function does, or `refused` if the handle ends.
    template <typename Function>
    static uint32_t Run(uint32_t refused, const Function& function) {
        Call& call = *innermost;
        if (IsCancelled()) return refused;
        const uint32_t answer = function();
        call.CallBack();
        return answer;
    }

    /// A callback that comes up during a call waits for its end, when nothing of the device is in use. The
    /// event's watch may be faster: the call may wait for what the callback does. False: there is no call.
    static bool Postpone(Event& event, Execution execution);
    /// Whether the call that this thread is in has to end.
    static bool IsCancelled();

private:
    static constinit thread_local Call* innermost;
    static constinit platform::Mutex entrance;  ///< guards the list; no handle in it ends meanwhile
    static constinit ApplicationCalls* newest;

    const Ticket handle_;
    const GpuDevice& device_;
    ApplicationCalls* older_ = nullptr;
    std::atomic<uint32_t> running_ = 0;
    std::atomic<bool> isEnding_ = false;
};

}  // namespace mmd::compute
