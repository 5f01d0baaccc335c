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

/// Power levels of the decode engine, as the kernel-mode driver numbers them.
enum class DecodePowerLevel : uint32_t {
    None = 0,  ///< no level is requested
    Low = 0x10001,
    Middle = 0x10002,
    High = 0x18003,
    Highest = 0x18004,
};

/// Requests power levels for the decode engine from the kernel-mode driver: at once, on the thread pool, or
/// after a delay. The last level that was requested is the one that counts.
class DecodePowerTimer {
public:
    /// Drivers that accept clock requests don't know levels: nothing is sent, and the level stays `None`.
    explicit DecodePowerTimer(bool driverTakesClocks) : sendsLevels_(!driverTakesClocks) {}
    DecodePowerTimer(const DecodePowerTimer&) = delete;
    DecodePowerTimer& operator=(const DecodePowerTimer&) = delete;

    DecodePowerLevel GetCurrentLevel() const { return level_; }
    /// The level that will be set once the thread pool has run all posted changes.
    DecodePowerLevel GetRequestedLevel() const { return requested_; }

    /// Changes the level now if `delay` is 0 (call `ClearPending` before), or else when it is over; a pending
    /// level is then replaced. If the driver refuses a level, it is sent again every few seconds until it is
    /// accepted: callers only set a level when their load changes.
    Status SetLevel(GpuDevice& device, DecodePowerLevel level, std::chrono::seconds delay);
    /// Changes the level on the thread pool.
    Status PostLevelAsync(GpuDevice& device, DecodePowerLevel level);
    /// Cancels the level that waits for its delay.
    void ClearPending();
    /// Runs the device's posted changes and cancels its pending level, before the device is destroyed.
    void Drain(GpuDevice& device);

private:
    class PostedLevel;
    /// A level that waits for its delay.
    struct Pending {
        GpuDevice* device = nullptr;
        DecodePowerLevel level{};
        int64_t due = 0;  ///< in `platform::Ticks`
    };

    void OnTimer();
    void NoteRequest(DecodePowerLevel level);
    void SetLater(GpuDevice& device, DecodePowerLevel level, std::chrono::seconds delay);
    Status ChangeLevel(std::unique_lock<platform::Mutex> lock, GpuDevice& device, DecodePowerLevel level);
    bool SendChange(GpuDevice& device, DecodePowerLevel level) const;

    const bool sendsLevels_;
    platform::Mutex firing_;  ///< held while the timer's callback runs, so that `Drain` can wait for it
    platform::Mutex lock_;    ///< held while the level changes; guards `pending_`
    std::atomic<DecodePowerLevel> level_ = DecodePowerLevel::None;
    std::atomic<DecodePowerLevel> requested_ = DecodePowerLevel::None;
    std::optional<Pending> pending_;
    platform::Timer timer_{[this] { OnTimer(); }};
};

}  // namespace mmd
