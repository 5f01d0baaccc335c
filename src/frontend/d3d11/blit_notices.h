#pragma once

#include "capability/queue_pause.h"
#include "module/device_services.h"
#include "power/event_dispatcher.h"

namespace mmd {

/// Lives during a blit. Before the blit, events that have waited for it are handled; during the blit, no
/// decision about video features is made (`BlitPause`); after it, further events are passed to the thread
/// pool. Decisions that other threads can't defer don't change what the blit uses.
class BlitNotices {
public:
    explicit BlitNotices(GpuDevice& device) : device_(device), pause_(device) {}
    BlitNotices(const BlitNotices&) = delete;
    BlitNotices& operator=(const BlitNotices&) = delete;
    ~BlitNotices() { DispatcherOf(device_).DeliverQueued(); }

private:
    GpuDevice& device_;
    const BlitPause pause_;
};

}  // namespace mmd
