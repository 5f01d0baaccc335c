#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>

#include "mmd/power_records.h"
#include "module/engine_activity.h"
#include "platform/sync.h"
#include "power/decode_power_timer.h"
#include "power/video_load_tracker.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;
struct EngineClocks;

/// Limits for the clocks and compute units that the driver may choose. Clocks are in units of 10 kHz.
struct EngineLevelLimits {
    uint32_t lowestEngineClock = 0;
    uint8_t fewestUnits = 0;
    uint32_t highestVideoClock = 0;
    uint32_t highestDecodeClock = 0;
};

/// What the GPU can keep up at present. Clocks are in MHz; 0 for values that the driver doesn't report.
struct SustainableClocks {
    uint32_t engine = 0;
    uint32_t units = 0;  ///< active compute units
    uint32_t memory = 0;
};

/// An adapter's requests to the power management of the kernel-mode driver. Some drivers take a power level
/// for the decode engine (`Post`), others take clocks for each engine (`RequestDecodeClocks`). Functions that
/// don't fit the driver or the settings succeed and do nothing.
class DecodePowerQueue final : public ActivitySource {
public:
    /// The first device finds out which kind of requests the driver takes.
    void AttachDevice(GpuDevice& device);
    /// Runs the device's posted changes and cancels its pending level, before the device is destroyed.
    void Drain(GpuDevice& device);

    /// Requests a power level for the decode engine: a higher one at once, a lower one after `delay`, so that
    /// the clocks don't drop and rise again with each short pause in decoding.
    Status Post(GpuDevice& device, DecodePowerLevel level, std::chrono::seconds delay);
    /// Cancels the level that waits for its delay.
    void ClearPending();
    DecodePowerLevel GetCurrentLevel() const;  ///< `High` before the first device

    /// Requests clocks for an engine. If the driver offers others, returns `Adjusted` and stores them in
    /// `offered`; they take effect once the caller requests them. `mode` is 0 or 1; only the driver knows the
    /// difference. Succeeds if the driver can't be reached: the engine then runs with its current clocks.
    Status RequestDecodeClocks(GpuDevice& device, const ClockRequest& request, uint32_t mode,
                               EngineKind engine, EngineClocks* offered = nullptr);
    /// The same for capability engines, which repeat what fails: other clocks or no driver are failures here.
    Status RequestSystemClocks(GpuDevice& device, const ClockRequest& request, uint32_t mode,
                               EngineKind engine);
    /// Requests limits within which the driver chooses an engine's clocks. `mode`: see `RequestDecodeClocks`.
    Status SendEngineLevelRequest(GpuDevice& device, const EngineLevelLimits& limits, uint32_t mode,
                                  EngineKind engine);

    /// Empty if the driver doesn't answer, or reports no clock.
    std::optional<SustainableClocks> QuerySustainableClocks(GpuDevice& device);
    Status QueryEngineState(GpuDevice& device, ActivityQuery query,
                            EngineActivity* activity = nullptr) override;
    /// Whether hosts can submit work through queues of the driver. The library itself doesn't ask.
    bool IsQueueModeSupported(GpuDevice& device);

    /// The clocks of encode engines.
    VideoLoadTracker& Loads() { return loads_; }

private:
    std::optional<Status> SendClocks(GpuDevice& device, const ClockRequest& request, uint32_t mode,
                                     EngineKind engine, EngineClocks* offered);
    DecodePowerTimer* Timer() const;

    mutable platform::Mutex lock_;             ///< guards the pointer `timer_`
    std::unique_ptr<DecodePowerTimer> timer_;  ///< null before the first device
    VideoLoadTracker loads_;
};

}  // namespace mmd
