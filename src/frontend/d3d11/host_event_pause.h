#pragma once

#include "capability/queue_pause.h"
#include "module/device_services.h"
#include "power/event_dispatcher.h"

namespace mmd {

/// Keeps the choice of video features constant for a blit while this object lives: neither the library's
/// worker thread nor blits on other threads can change it. Events that the host has queued are handled
/// before, so that the blit follows them. The thread pool handles those that come during the blit.
class HostEventPause {
public:
    explicit HostEventPause(GpuDevice& device) : device_(device), pause_(device) {}
    HostEventPause(const HostEventPause&) = delete;
    HostEventPause& operator=(const HostEventPause&) = delete;
    ~HostEventPause() { DispatcherOf(device_).HandleQueuedEventsAsync(); }

private:
    GpuDevice& device_;
    const BlitPause pause_;
};

}  // namespace mmd
