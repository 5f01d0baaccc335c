#include "compute/application_calls.h"

#include <new>
#include <utility>

#include "platform/clock.h"
#include "platform/own_library.h"

namespace mmd::compute {

constinit thread_local ApplicationCalls::Call* ApplicationCalls::innermost = nullptr;

ApplicationCalls::~ApplicationCalls() {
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

ApplicationCalls::Call::Call(ApplicationCalls& calls) : calls_(&calls), outer_(innermost) {
    ++calls.running_;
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
