#include "compute/event_watch.h"

#include <mutex>

#include "platform/clock.h"

namespace mmd::compute {

void EventWatch::Add(Event& event) {
    std::list<Ref<Event>> followed{Ref<Event>::Share(&event)};
    if (!thread_.Start([events = events_](ThreadControl& control) { events->Run(control); })) return;
    events_->Add(followed);
    thread_.Wake();
}

void EventWatch::Events::Add(std::list<Ref<Event>>& event) {
    const std::scoped_lock lock(lock_);
    events_.splice(events_.end(), event);
}

/// It only asks again and again while the GPU is at work on one of them.
void EventWatch::Events::Run(ThreadControl& control) {
    while (control.WaitForWake())
        while (FollowAll(control)) platform::Sleep(platform::ms(1));
}

bool EventWatch::Events::FollowAll(const ThreadControl& control) {
    std::list<Ref<Event>> events;
    {
        const std::scoped_lock lock(lock_);
        events.swap(events_);
    }
    bool isGpuAtWork = false;
    for (auto event = events.begin(); event != events.end() && !control.IsStopRequested();) {
        const Event::Progress progress = (*event)->Follow();
        isGpuAtWork |= progress == Event::Progress::AtGpu;
        event = progress == Event::Progress::Told ? events.erase(event) : std::next(event);
    }
    const std::scoped_lock lock(lock_);
    events_.splice(events_.begin(), events);
    return isGpuAtWork && !control.IsStopRequested();
}

}  // namespace mmd::compute
