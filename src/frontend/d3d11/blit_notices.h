#pragma once

#include "capability/queue_pause.h"
#include "module/device_services.h"
#include "power/event_dispatcher.h"

namespace mmd {

/// Lives during a blit. The constructor handles events that the host has queued (`BlitPause`). During the
/// blit, the worker thread decides nothing about video features, and decisions for other threads' blits don't
/// change the features of this one. The destructor passes further events to the thread pool.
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
