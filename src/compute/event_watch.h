#pragma once

#include <list>
#include <memory>

#include "compute/event.h"
#include "module/device_parts.h"
#include "platform/sync.h"
#include "services/thread.h"

namespace mmd::compute {

/// Follows the events of a device whose applications wait to be called back, since these may look at nothing
/// else. Its thread starts with the first of them.
class EventWatch : public ForAnyThread {
public:
    EventWatch() = default;
    EventWatch(const EventWatch&) = delete;
    EventWatch& operator=(const EventWatch&) = delete;
    ~EventWatch() { End(); }

    /// No application is called back from then on. One may do this in a callback, as it closes the device.
    void End();
    /// Whether the caller is the thread of a watch. That calls back when it is in the midst of nothing else.
    static bool IsThisThread();

    /// False without a thread: callbacks run when somebody looks at the event.
    bool Add(Event& event);
    /// An event got further.
    void Wake() { thread_.Wake(); }

private:
    /// The thread's own, so that it outlives a device that ends in a callback.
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
