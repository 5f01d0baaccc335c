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

ApplicationCalls::~ApplicationCalls() {
    {
        const std::scoped_lock lock(entrance);
        ProcessState::Get()->tickets.Withdraw(handle_);  // from now on nobody finds the handle
        ApplicationCalls** place = &newest;
        while (*place != this) place = &(*place)->older_;
        *place = older_;
    }
    isEnding_ = true;
    for (Call* call = innermost; call; call = call->outer_)
        if (call->calls_ == this) call->Leave();
    while (running_ != 0) platform::Sleep(platform::ms(1));
}

bool ApplicationCalls::Postpone(Event& event, Execution execution) {
    Call* const call = innermost;
    if (!call || !call->calls_ || &call->calls_->device_ != &event.GetContext().HostDevice()) return false;
    try {
        call->due_.push_back({Ref<Event>::Share(&event), execution});
    } catch (const std::bad_alloc&) {  // then the watch does it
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
    ++calls_->running_;
    innermost = this;
}

ApplicationCalls::Call::~Call() {
    innermost = outer_;
    if (calls_) Leave();
}

void ApplicationCalls::Call::CallBack() {
    while (!due_.empty() && !calls_->isEnding_) {
        running_.splice(running_.begin(), due_, due_.begin());
        running_.front().event->Take(running_.front().execution).Tell();
        running_.clear();
    }
}

void ApplicationCalls::Call::Leave() {
    due_.clear();
    running_.clear();
    // The thread has yet to return through the library, which may go with the device.
    if (calls_->isEnding_ && platform::HoldOwnLibrary()) platform::LetOwnLibraryGoWithThread();
    --std::exchange(calls_, nullptr)->running_;
}

}  // namespace mmd::compute
