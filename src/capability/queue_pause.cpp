#include "capability/queue_pause.h"

#include "module/adapter_core.h"
#include "module/device_base.h"
#include "power/event_dispatcher.h"

namespace mmd {

QueuePause::QueuePause(GpuDevice& device) : manager_(QualityOf(device)) {
    manager_.PauseQueue();
    device.Adapter().Dispatcher().FlushEventsOf(device);
}

}  // namespace mmd
