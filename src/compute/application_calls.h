#pragma once

#include <atomic>
#include <cstdint>
#include <list>

#include "compute/event.h"

namespace mmd::compute {

/// The calls that applications make through one handle, on several threads. Their callbacks may end anything,
/// the device included.
class ApplicationCalls {
public:
    explicit ApplicationCalls(const GpuDevice& device) : device_(device) {}
    ApplicationCalls(const ApplicationCalls&) = delete;
    ApplicationCalls& operator=(const ApplicationCalls&) = delete;
    /// Returns once no other thread is in a call or a callback of one. None waits for an application any more.
    ~ApplicationCalls();

    /// Answers what the function does, or `refused` if the handle ends.
    template <typename Function>
    uint32_t Run(uint32_t refused, const Function& function) {
        Call call(*this);
        if (isEnding_) return refused;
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
    class Call {
    public:
        explicit Call(ApplicationCalls& calls);
        Call(const Call&) = delete;
        Call& operator=(const Call&) = delete;
        ~Call();

        void CallBack();

    private:
        friend ApplicationCalls;

        struct Due {
            Ref<Event> event;
            Execution execution;
        };

        void Leave();

        ApplicationCalls* calls_;  ///< null once they have ended in a callback
        Call* const outer_;
        std::list<Due> due_, running_;
    };

    static constinit thread_local Call* innermost;

    const GpuDevice& device_;
    std::atomic<uint32_t> running_ = 0;
    std::atomic<bool> isEnding_ = false;
};

}  // namespace mmd::compute
