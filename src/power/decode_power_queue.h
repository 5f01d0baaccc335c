#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>

#include "mmd/power_records.h"
#include "module/engine_activity.h"
#include "module/gpu_job_context.h"
#include "platform/sync.h"
#include "power/decode_power_timer.h"
#include "power/video_load_tracker.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;
struct EngineClocks;

/// Bounds between which the driver may choose. Clocks are in units of 10 kHz.
struct EngineLevelLimits {
    uint32_t lowestEngineClock = 0;
    uint8_t fewestUnits = 0;
    uint32_t highestVideoClock = 0;
    uint32_t highestDecodeClock = 0;
};

/// Clocks in MHz; 0 for what the driver doesn't tell.
struct SustainableClocks {
    uint32_t engine = 0;
    uint32_t units = 0;  ///< that are active
    uint32_t memory = 0;
};

/// What an adapter asks of the kernel-mode driver's power management: a level for the decode engine, or
/// clocks for each engine.
class DecodePowerQueue final : public ActivitySource {
public:
    /// The driver is asked once, for the first device, how it wants to be told.
    void AttachDevice(GpuDevice& device);
    /// Afterwards nothing here uses the device. Its pending level is forgotten.
    void Drain(GpuDevice& device);

    /// A higher level takes effect at once, a lower one after the delay, so that short pauses in decoding
    /// don't make the clocks bounce.
    Status Post(GpuDevice& device, DecodePowerLevel level, std::chrono::seconds delay);
    void ClearPending();
    DecodePowerLevel GetCurrentLevel() const;

    /// Asks for an engine's clocks. `Adjusted` means that the driver offers others, which are in `offered`
    /// then; ask for them. The driver knows two modes of requests, 0 and 1. Where it can't be reached,
    /// engines go on with the clocks that there are.
    Status RequestDecodeClocks(GpuDevice& device, const ClockRequest& request, uint32_t mode,
                               EngineKind engine, EngineClocks* offered = nullptr);
    /// The same for those who ask again: anything but the clocks themselves is a failure.
    Status RequestSystemClocks(GpuDevice& device, const ClockRequest& request, uint32_t mode,
                               EngineKind engine);
    Status SendEngineLevelRequest(GpuDevice& device, const EngineLevelLimits& limits, uint32_t mode,
                                  EngineKind engine);

    /// Empty when the driver can't tell.
    std::optional<SustainableClocks> QuerySustainableClocks(GpuDevice& device);
    Status QueryEngineState(GpuDevice& device, ActivityQuery query,
                            EngineActivity* activity = nullptr) override;
    /// For hosts that submit through queues of the driver.
    bool IsQueueModeSupported(GpuDevice& device);

    /// The clocks for encoders.
    VideoLoadTracker& Loads() { return loads_; }

private:
    std::optional<Status> SendClocks(GpuDevice& device, const ClockRequest& request, uint32_t mode,
                                     EngineKind engine, EngineClocks* offered);
    /// Null before the first device.
    DecodePowerTimer* Timer() const;

    mutable platform::Mutex lock_;  ///< guards the timer's place
    std::unique_ptr<DecodePowerTimer> timer_;
    VideoLoadTracker loads_;
};

}  // namespace mmd
