#include "compute/application_calls.h"

#include <mutex>
#include <new>
#include <utility>

#include "module/process_state.h"
#include "platform/clock.h"
#include "platform/own_library.h"

namespace mmd::compute {

constinit thread_local ApplicationCalls::Call* ApplicationCalls::innermost = nullptr;
constinit platform::Mutex ApplicationCalls::entrance;
constinit ApplicationCalls* ApplicationCalls::newest = nullptr;

ApplicationCalls::ApplicationCalls(Ticket handle, const GpuDevice& device)
    : handle_(handle), device_(device) {
    const std::scoped_lock lock(entrance);
    older_ = std::exchange(newest, this);
}

/// Takes the handle from the list, leaves the calls of this thread, and waits for those of others.
ApplicationCalls::~ApplicationCalls() {
    {
        const std::scoped_lock lock(entrance);
        ProcessState::Get()->tickets.Withdraw(handle_);  // no new call finds the handle
        ApplicationCalls** place = &newest;
        while (*place != this) place = &(*place)->older_;
        *place = older_;
    }
    isEnding_ = true;
    // This thread may be in a callback of the handle that it ends.
    for (Call* call = innermost; call; call = call->outer_)
        if (call->calls_ == this) call->LeaveCall();
    while (openCalls_ != 0) platform::Sleep(platform::ms(1));
}

bool ApplicationCalls::Postpone(Event& event, Execution execution) {
    Call* const call = innermost;
    if (!call || !call->calls_ || &call->calls_->device_ != &event.GetContext().HostDevice()) return false;
    try {
        call->due_.push_back({Ref<Event>::Share(&event), execution});
    } catch (const std::bad_alloc&) {  // the event's watch runs all callbacks that no call has run
    }
    return true;
}

bool ApplicationCalls::IsCancelled() {
    return innermost && innermost->calls_ && innermost->calls_->isEnding_;
}

ApplicationCalls::Call::Call(Ticket handle) : outer_(innermost) {
    const std::scoped_lock lock(entrance);
    calls_ = newest;
    while (calls_ && calls_->handle_ != handle) calls_ = calls_->older_;
    if (!calls_) return;
    ++calls_->openCalls_;
    innermost = this;
}

ApplicationCalls::Call::~Call() {
    innermost = outer_;
    if (calls_) LeaveCall();
}

/// Runs the callbacks that have come up. If one of them ends the handle, `LeaveCall` has emptied `due_` when
/// it returns, so that the loop ends without a look at `calls_`, which is null then.
void ApplicationCalls::Call::CallBack() {
    while (!due_.empty() && !calls_->isEnding_) {
        running_.splice(running_.begin(), due_, due_.begin());
        running_.front().event->TakeCallback(running_.front().execution).Run();
        running_.clear();
    }
}

/// Tells the handle that this thread has left the call.
void ApplicationCalls::Call::LeaveCall() {
    due_.clear();
    running_.clear();
    // The thread still has to return through the library's code, which the host may unload with the device.
    // So keep the library loaded until the thread ends.
    if (calls_->isEnding_ && platform::KeepLibraryLoaded()) platform::LetLibraryUnloadAfterThread();
    ApplicationCalls* const calls = std::exchange(calls_, nullptr);
    --calls->openCalls_;  // the handle may end from here on
}

}  // namespace mmd::compute
