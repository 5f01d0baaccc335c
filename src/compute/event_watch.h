#pragma once

#include <list>
#include <memory>

#include "compute/event.h"
#include "module/device_parts.h"
#include "platform/sync.h"
#include "services/thread.h"

namespace mmd::compute {

/// Calls applications back for the events of a device, in case they never ask for an event's status. Its
/// thread starts with the first callback that an application sets.
class EventWatch : public ForAnyThread {
public:
    EventWatch() = default;
    EventWatch(const EventWatch&) = delete;
    EventWatch& operator=(const EventWatch&) = delete;
    ~EventWatch() { End(); }

    /// No application is called back from then on. A callback may call this itself, as it closes the device.
    void End();
    /// Whether this is the thread of a watch. Events then leave their callbacks to the watch.
    static bool IsWatchThread();

    /// Has to succeed before `Add`. Does nothing if the thread runs already.
    bool Start();
    /// Follows an event, which comes as an entry of a list, so that this can't fail.
    void Add(std::list<Ref<Event>>& event);
    /// Has the thread look at its events again, as one has got further.
    void Wake() { thread_.Wake(); }

private:
    /// The events that the thread follows, and shares: it outlives the watch if a callback closes the device.
    class Events {
    public:
        void Add(std::list<Ref<Event>>& event);
        void Run(ThreadControl& control);
        void Clear();

    private:
        bool FollowAll(const ThreadControl& control);
        void TakeFirst(std::list<Ref<Event>>& event);

        platform::Mutex lock_;
        std::list<Ref<Event>> events_;
    };

    const std::shared_ptr<Events> events_ = std::make_shared<Events>();
    Thread thread_;
};

}  // namespace mmd::compute
