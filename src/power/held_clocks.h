#pragma once

#include <functional>
#include <vector>

#include "power/decode_power_queue.h"

namespace mmd {

/// The clocks that devices hold for their films. The driver hears of changes only. A device holds none while
/// nothing plays on it.
class HeldClocks {
public:
    /// Asks the driver for an engine's clocks; all 0 are a wish that ends.
    using Request = std::function<Status(GpuDevice&, EngineKind, const ClockRequest&)>;

    explicit HeldClocks(Request request) : request_(std::move(request)) {}

    /// What the driver refuses is asked for again with the next call.
    Status Hold(GpuDevice& device, EngineKind engine, const ClockRequest& clocks);
    /// The same for a device that may be paused, and then gets them later.
    Status Change(GpuDevice& device, EngineKind engine, const ClockRequest& clocks);
    /// For a processor's picture: the highest clocks of all whose films the device shows at the time.
    Status HoldToShow(GpuDevice& device, uint32_t processor, const ClockRequest& needed);
    ClockRequest Of(const GpuDevice& device, EngineKind engine) const;
    /// The highest clocks that a device holds for an engine, or another one than `except`.
    ClockRequest Highest(EngineKind engine, const GpuDevice* except = nullptr) const;

    /// The device's films pause, or have ended. It gives its clocks back and remembers them.
    Status Pause(GpuDevice& device);
    /// Its films go on.
    void Resume(GpuDevice& device);
    /// Other films follow.
    void ForgetPaused(const GpuDevice& device);
    /// Afterwards nothing here uses the device.
    void End(GpuDevice& device);

private:
    struct Holder {
        GpuDevice* device;
        EngineKind engine;
        ClockRequest held;
        ClockRequest paused;
    };

    /// What a processor shows.
    struct Show {
        const GpuDevice* device;
        uint32_t processor;
        int64_t lastPicture;  ///< as `platform::Ticks` counts
        ClockRequest needed;
    };

    Holder& Find(GpuDevice& device, EngineKind engine);

    const Request request_;
    std::vector<Holder> holders_;
    std::vector<Show> shows_;
};

}  // namespace mmd
