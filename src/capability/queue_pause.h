#pragma once

#include "capability/quality_manager.h"
#include "module/device_services.h"

namespace mmd {

/// While a blit is prepared, no decision about video quality comes in between.
class QueuePause {
public:
    explicit QueuePause(GpuDevice& device);
    QueuePause(const QueuePause&) = delete;
    QueuePause& operator=(const QueuePause&) = delete;
    ~QueuePause() { manager_.ResumeQueue(); }

private:
    QualityManager& manager_;
};

/// Nor do blits of other devices on other threads change what a blit sees.
class BlitPause {
public:
    explicit BlitPause(GpuDevice& device) : pause_(device), modes_(QualityOf(device)) {}

private:
    const QueuePause pause_;
    const QualityManager::ScopedModes modes_;
};

}  // namespace mmd
