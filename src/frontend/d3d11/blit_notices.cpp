/*
 * Keeps the adapter's quality queue paused while the object lives, handling queued events just
 * after the pause begins.
 */
#include "frontend/d3d11/blit_notices.h"

#include "module/adapter_core.h"
#include "module/device_base.h"
#include "power/event_dispatcher.h"

namespace mmd {

BlitNotices::BlitNotices(GpuDevice& device) : device_(device) {
    AdapterCore& adapter = device.Adapter();
    adapter.Quality().PauseQueue();
    adapter.Dispatcher().HandleQueued(device);
    // Made last, after the queued events have been handled.
    modes_.emplace(adapter.Quality());
}

BlitNotices::~BlitNotices() {
    AdapterCore& adapter = device_.Adapter();
    adapter.Dispatcher().DeliverQueued();
    adapter.Quality().ResumeQueue();
}

}  // namespace mmd
