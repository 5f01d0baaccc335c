/*
 * Begins the pause that the destructor ends.
 */
#include "capability/queue_pause.h"

#include "module/device_services.h"
#include "power/event_dispatcher.h"

namespace mmd {

QueuePause::QueuePause(GpuDevice& device) : manager_(QualityOf(device)) {
    manager_.PauseQueue();
    // Requests that this posts wait for a flush or the resume.
    DispatcherOf(device).HandleQueuedEvents(device);
}

}  // namespace mmd
