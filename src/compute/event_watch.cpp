#include "compute/event_watch.h"

#include <mutex>

#include "platform/clock.h"

namespace mmd::compute {
namespace {

constinit thread_local bool isWatching = false;

}  // namespace

bool EventWatch::IsThisThread() { return isWatching; }

void EventWatch::End() {
    thread_.Stop();
    events_->Clear();
}

bool EventWatch::Add(Event& event) {
    std::list<Ref<Event>> followed{Ref<Event>::Share(&event)};
    if (!thread_.Start([events = events_](ThreadControl& control) { events->Run(control); })) return false;
    events_->Add(followed);
    thread_.Wake();
    return true;
}

void EventWatch::Events::Add(std::list<Ref<Event>>& event) {
    const std::scoped_lock lock(lock_);
    events_.splice(events_.end(), event);
}

/// It only asks again and again while the GPU is at work on one of them.
void EventWatch::Events::Run(ThreadControl& control) {
    isWatching = true;
    while (control.WaitForWake())
        while (FollowAll(control)) platform::Sleep(platform::ms(1));
}

void EventWatch::Events::Clear() {
    std::list<Ref<Event>> events;
    const std::scoped_lock lock(lock_);
    events.swap(events_);
}

void EventWatch::Events::TakeFirst(std::list<Ref<Event>>& event) {
    const std::scoped_lock lock(lock_);
    if (!events_.empty()) event.splice(event.end(), events_, events_.begin());
}

/// A callback may close the device, so nothing of it is in use here meanwhile.
bool EventWatch::Events::FollowAll(const ThreadControl& control) {
    size_t left;
    {
        const std::scoped_lock lock(lock_);
        left = events_.size();
    }
    bool isGpuAtWork = false;
    while (left > 0 && !control.IsStopRequested()) {
        std::list<Ref<Event>> event;
        TakeFirst(event);
        Event::Notice due;
        const Event::Progress progress = event.front()->CheckProgress(due);
        isGpuAtWork |= progress == Event::Progress::AtGpu;
        if (due.callback) {
            const std::scoped_lock lock(lock_);
            events_.splice(events_.begin(), event);
        } else {
            --left;
            if (progress != Event::Progress::Told) Add(event);
        }
        due.Tell();
    }
    return isGpuAtWork && !control.IsStopRequested();
}

}  // namespace mmd::compute
