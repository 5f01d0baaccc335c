#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>

#include "platform/sync.h"
#include "platform/timer.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;

/// Power levels of the decode engine, from the lowest to the highest.
enum class DecodePowerLevel : uint32_t {
    None = 0,  ///< nothing is asked of the driver
    Low = 0x10001,
    Middle = 0x10002,
    High = 0x18003,
    Highest = 0x18004,
};

/// Holds the decode engine's power level: changes it now, on the thread pool, or after a delay.
class DecodePowerTimer {
public:
    /// Drivers that take clock requests know no levels: then nothing is sent, and the level stays `None`.
    explicit DecodePowerTimer(bool driverTakesClocks) : sendsLevels_(!driverTakesClocks) {}
    DecodePowerTimer(const DecodePowerTimer&) = delete;
    DecodePowerTimer& operator=(const DecodePowerTimer&) = delete;

    DecodePowerLevel GetCurrentLevel() const { return level_; }
    /// The level as soon as all that is posted has been carried out.
    DecodePowerLevel GetRequestedLevel() const { return requested_; }

    /// Only one level can wait for its time: the last one that was asked for, as an earlier one may be too
    /// low for what plays by then. What the driver refuses is tried again a little later, since nobody asks
    /// anew while as much plays as before. That goes on until it agrees: nobody knows when a driver is ready
    /// again, and a small question every few seconds costs nothing.
    Status SetLevel(GpuDevice& device, DecodePowerLevel level, std::chrono::seconds delay);
    Status PostLevelAsync(GpuDevice& device, DecodePowerLevel level);
    void ClearPending();
    /// Carries out what is posted and forgets the level that waits on behalf of this device. Afterwards
    /// nothing here uses the device.
    void Drain(GpuDevice& device);

private:
    class PostedLevel;
    struct Pending {
        GpuDevice* device = nullptr;
        DecodePowerLevel level{};
        int64_t due = 0;  ///< as `platform::Ticks` counts
    };

    void OnTimer();
    void NoteRequest(DecodePowerLevel level);
    /// The caller holds `lock_`.
    void SetLater(GpuDevice& device, DecodePowerLevel level, std::chrono::seconds delay);
    /// Gives `lock_` back before it tells of the change.
    Status ChangeLevel(std::unique_lock<platform::Mutex> lock, GpuDevice& device, DecodePowerLevel level);
    bool SendChange(GpuDevice& device, DecodePowerLevel level) const;

    const bool sendsLevels_;
    platform::Mutex firing_;  ///< held while the timer calls back
    platform::Mutex lock_;    ///< held while the level changes; guards what is pending
    std::atomic<DecodePowerLevel> level_ = DecodePowerLevel::None;
    std::atomic<DecodePowerLevel> requested_ = DecodePowerLevel::None;
    std::optional<Pending> pending_;
    platform::Timer timer_{[this] { OnTimer(); }};
};

}  // namespace mmd
