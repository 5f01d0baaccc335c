#pragma once

#include "capability/quality_manager.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "power/event_dispatcher.h"

namespace mmd {

/// While a blit is prepared, no decision about video quality comes in between.
class QueuePause {
public:
    explicit QueuePause(GpuDevice& device) : manager_(device.Adapter().Quality()) {
        manager_.PauseQueue();
        device.Adapter().Dispatcher().FlushEventsOf(device);
    }
    QueuePause(const QueuePause&) = delete;
    QueuePause& operator=(const QueuePause&) = delete;
    ~QueuePause() { manager_.ResumeQueue(); }

private:
    QualityManager& manager_;
};

/// Nor do blits of other devices on other threads change what a blit sees.
class BlitPause {
public:
    explicit BlitPause(GpuDevice& device) : pause_(device), modes_(device.Adapter().Quality()) {}

private:
    const QueuePause pause_;
    const QualityManager::OwnModes modes_;
};

}  // namespace mmd
