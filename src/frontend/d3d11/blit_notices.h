#pragma once

#include "capability/queue_pause.h"
#include "module/device_services.h"
#include "power/event_dispatcher.h"

namespace mmd {

/// Lives during a blit. What waited for the device's next blit is handled before, and no decision about video
/// quality comes in between. Those that other threads can't wait for change nothing that the blit sees.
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
