#pragma once

#include <optional>

#include "platform/clock.h"
#include "platform/sync.h"
#include "platform/timer.h"

namespace mmd {

class GpuDevice;

/// Lowers a device's clocks some time after its last blit. A part of the device.
class BlitIdleTimer {
public:
    explicit BlitIdleTimer(GpuDevice& device);

    void NoteBlit();

private:
    void OnTimer();
    /// The time between two looks at whether the device is idle.
    platform::ms Period() const { return Choose(1000); }
    /// So long after its last blit it is.
    platform::ms Limit() const { return Choose(500); }
    platform::ms Choose(uint32_t usual) const;

    GpuDevice& device_;
    platform::Mutex lock_;  ///< guards the two below
    int64_t lastBlit_ = 0;
    bool isRunning_ = false;
    platform::Timer timer_;
};

/// Lives during a blit. What waited for the device's next blit is handled before, and no decision about video
/// quality comes in between.
class BlitNotices {
public:
    /// `isAutomatic`: the application lets the driver improve its pictures. Empty if there are none.
    BlitNotices(GpuDevice& device, std::optional<bool> isAutomatic);
    BlitNotices(const BlitNotices&) = delete;
    BlitNotices& operator=(const BlitNotices&) = delete;
    ~BlitNotices();

private:
    GpuDevice& device_;
};

}  // namespace mmd
