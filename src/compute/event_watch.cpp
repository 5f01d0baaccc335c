#include "compute/event_watch.h"

#include <mutex>

#include "platform/clock.h"
#include "platform/no_throw.h"

namespace mmd::compute {
namespace {

constinit thread_local bool isWatching = false;  // on the threads of watches

}  // namespace

bool EventWatch::IsWatchThread() { return isWatching; }

void EventWatch::End() {
    thread_.Stop();
    events_->Clear();
}

/// The thread runs the callbacks of all events in `events_`. It shares that list, as it outlives the watch if
/// a callback closes the device.
bool EventWatch::Start() {
    return thread_.Start([events = events_](ThreadControl& control) { events->Run(control); });
}

void EventWatch::Add(std::list<Ref<Event>>& event) {
    events_->Add(event);
    thread_.Wake();
}

void EventWatch::Events::Add(std::list<Ref<Event>>& event) {
    const std::scoped_lock lock(lock_);
    events_.splice(events_.end(), event);
}

/// Whenever the thread is woken, runs the callbacks that are due, and again each millisecond while the GPU
/// works on an event.
void EventWatch::Events::Run(ThreadControl& control) {
    isWatching = true;
    while (control.WaitForWake())
        while (FollowAll(control)) platform::Sleep(platform::ms(1));
}

/// Forgets all events. They are released once the lock is free.
void EventWatch::Events::Clear() {
    std::list<Ref<Event>> events;
    const std::scoped_lock lock(lock_);
    events.swap(events_);
}

void EventWatch::Events::TakeFirst(std::list<Ref<Event>>& event) {
    const std::scoped_lock lock(lock_);
    if (!events_.empty()) event.splice(event.end(), events_, events_.begin());
}

/// Looks at each event, and runs the callbacks that are due. An event with a callback first goes back to the
/// front of the list, where its next callback is found, and then the callback runs: it may close the device,
/// so this function must not hold an event by then. Returns whether the GPU works on an event's command.
bool EventWatch::Events::FollowAll(const ThreadControl& control) {
    size_t left;  // events at the end of the list that have no callback due, or weren't looked at yet
    {
        const std::scoped_lock lock(lock_);
        left = events_.size();
    }
    bool isGpuAtWork = false;
    while (left > 0 && !control.IsStopRequested()) {
        std::list<Ref<Event>> event;
        TakeFirst(event);  // there is one: only this thread takes events out, and `Clear` follows its stop
        Event::Notice due;
        auto progress = Event::Progress::AtGpu;  // without memory, looks again in a millisecond
        platform::OrNothing([&] { progress = event.front()->CheckProgress(due); });
        isGpuAtWork |= progress == Event::Progress::AtGpu;
        if (due.callback) {
            const std::scoped_lock lock(lock_);
            events_.splice(events_.begin(), event);
        } else {
            --left;
            if (progress != Event::Progress::Told) Add(event);  // else no callback can still run: forget it
        }
        due.Run();
    }
    return isGpuAtWork && !control.IsStopRequested();
}

}  // namespace mmd::compute
