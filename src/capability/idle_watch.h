#pragma once

#include "module/device_parts.h"
#include "platform/clock.h"
#include "platform/sync.h"
#include "platform/timer.h"

namespace mmd {

class GpuDevice;

/// Notices when a device's films pause or end, so that it gives its clocks back. A part of the device.
class IdleWatch : public ForAnyThread {
public:
    explicit IdleWatch(GpuDevice& device);

    /// A picture is decoded or shown. True if it's the first one in a while.
    bool Note();
    bool IsIdle() const;

private:
    void OnTimer();
    /// The time between two looks at whether the device is idle.
    platform::ms Period() const { return Choose(1000); }
    /// So long after its last picture it is.
    platform::ms Limit() const { return Choose(500); }
    platform::ms Choose(uint32_t usual) const;

    GpuDevice& device_;
    mutable platform::Mutex lock_;  ///< guards what follows
    int64_t lastPicture_ = 0;
    bool isIdle_ = true;
    bool isRunning_ = false;
    platform::Timer timer_;
};

}  // namespace mmd
