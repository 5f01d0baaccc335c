#pragma once

#include <atomic>
#include <cstdint>
#include <list>

#include "compute/event.h"
#include "mmd/host_handle.h"
#include "platform/sync.h"

namespace mmd::compute {

/// The calls that an application makes with one handle (`Ticket`) of the compute runtime, on any of its
/// threads. They arrive through the host's driver. The application's callbacks may end anything, even the
/// device. So callbacks that come up in a call run at its end, when nothing of the device is in use; and the
/// handle only ends once all threads have left its calls.
///
/// An entry point of the library makes a `Call` first, then looks the handle up, and runs the call by `Run`.
class ApplicationCalls {
public:
    ApplicationCalls(Ticket handle, const GpuDevice& device);
    ApplicationCalls(const ApplicationCalls&) = delete;
    ApplicationCalls& operator=(const ApplicationCalls&) = delete;
    /// Cancels calls that wait for the application. Returns once no other thread is in a call.
    ~ApplicationCalls();

    /// An entry point makes this before it looks the handle up, which other threads then can't end.
    class Call {
    public:
        explicit Call(Ticket handle);
        Call(const Call&) = delete;
        Call& operator=(const Call&) = delete;
        ~Call();

    private:
        friend ApplicationCalls;

        /// A callback that is to run at the end of the call.
        struct Due {
            Ref<Event> event;
            Execution execution;
        };

        void CallBack();
        void LeaveCall();

        ApplicationCalls* calls_ = nullptr;  ///< null if the handle isn't one of the runtime, or has ended
        Call* const outer_;                  ///< the call whose callback makes this one; null if none
        std::list<Due> due_;
        std::list<Due> running_;  ///< the callback that runs; taken from `due_`, which needs no memory
    };

    /// Runs `function` in the innermost call, then its callbacks. Returns `refused` if the handle ends. Only
    /// for entry points that have found the handle, as their `Call` then is the innermost one.
    template <typename Function>
    static uint32_t Run(uint32_t refused, const Function& function) {
        Call& call = *innermost;
        if (IsCancelled()) return refused;
        const uint32_t answer = function();
        call.CallBack();
        return answer;
    }

    /// Leaves a callback for the end of the call that this thread is in. Returns false if it is in none. The
    /// event's `EventWatch` may run the callback earlier, as the call may wait for what the callback does.
    static bool Postpone(Event& event, Execution execution);
    /// Whether the handle of this thread's call is ending, so that the call shouldn't wait any longer.
    static bool IsCancelled();

private:
    static constinit thread_local Call* innermost;  ///< of this thread
    static constinit platform::Mutex entrance;      ///< guards the list; no handle in it ends meanwhile
    static constinit ApplicationCalls* newest;      ///< head of the list of all handles

    const Ticket handle_;
    const GpuDevice& device_;
    ApplicationCalls* older_ = nullptr;
    std::atomic<uint32_t> openCalls_ = 0;  ///< calls that threads are in
    std::atomic<bool> isEnding_ = false;
};

}  // namespace mmd::compute
