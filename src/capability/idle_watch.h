#pragma once

#include "module/device_parts.h"
#include "platform/clock.h"
#include "platform/sync.h"
#include "platform/timer.h"

namespace mmd {

class GpuDevice;

/// Releases a device's clocks when its playback pauses or ends: a timer checks how long ago the device
/// decoded or showed its last picture. Each device has one.
class IdleWatch : public ForAnyThread {
public:
    explicit IdleWatch(GpuDevice& device);

    /// Called for each picture that is decoded or shown. Returns true if the device was idle.
    bool Note();
    bool IsIdle() const;

private:
    void OnTimer();
    // The setting `BltTimerFrequency` replaces both times unless it is 0.
    /// The time between two checks.
    platform::ms Period() const { return SettingOr(1000); }
    /// The time after the last picture from which the device counts as idle.
    platform::ms Limit() const { return SettingOr(500); }
    platform::ms SettingOr(uint32_t usual) const;

    GpuDevice& device_;
    mutable platform::Mutex lock_;  ///< guards what follows
    int64_t lastPicture_ = 0;       ///< in `platform::Ticks`
    bool isIdle_ = true;
    bool isRunning_ = false;  ///< the timer is
    platform::Timer timer_;
};

}  // namespace mmd
