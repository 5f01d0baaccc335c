#pragma once

#include "capability/quality_manager.h"
#include "module/device_services.h"

namespace mmd {

/// Keeps the worker thread from changing video-quality modes while a blit is prepared. Queued host events are
/// handled first, so that the blit follows them.
class QueuePause {
public:
    explicit QueuePause(GpuDevice& device);
    QueuePause(const QueuePause&) = delete;
    QueuePause& operator=(const QueuePause&) = delete;
    ~QueuePause() { manager_.ResumeQueue(); }

private:
    QualityManager& manager_;
};

/// Like `QueuePause`, and also keeps the modes constant for this thread while other threads prepare blits.
class BlitPause {
public:
    explicit BlitPause(GpuDevice& device) : pause_(device), modes_(QualityOf(device)) {}

private:
    const QueuePause pause_;
    const QualityManager::ScopedModes modes_;
};

}  // namespace mmd
