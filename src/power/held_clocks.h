#pragma once

#include <functional>
#include <vector>

#include "power/decode_power_queue.h"

namespace mmd {

/// Keeps track of the clocks that each device has requested for its videos, for each engine, and sends only
/// changes to the driver. Devices release their clocks while playback is paused, and request them again.
class HeldClocks {
public:
    /// Requests clocks for an engine from the driver, or releases them if all are 0.
    using Request = std::function<Status(GpuDevice&, EngineKind, const ClockRequest&)>;

    explicit HeldClocks(Request request) : request_(std::move(request)) {}

    /// Requests clocks that the device doesn't hold yet. If the driver refuses, the next call tries again.
    Status Hold(GpuDevice& device, EngineKind engine, const ClockRequest& clocks);
    /// Replaces the clocks that an engine holds or, while paused, those that `Resume` will request. Unlike
    /// `Hold`, does nothing for an engine without clocks.
    Status Change(GpuDevice& device, EngineKind engine, const ClockRequest& clocks);
    /// Requests graphics clocks for the next picture of a video processor. Several processors may show videos
    /// on the device at once: it gets the highest clocks that any of them has needed in the last two seconds.
    Status HoldToShow(GpuDevice& device, uint32_t processor, const ClockRequest& needed);
    /// The clocks that the device holds for an engine; all 0 for none.
    ClockRequest Of(const GpuDevice& device, EngineKind engine) const;
    /// The highest clocks that any device, other than `except`, holds for an engine.
    ClockRequest Highest(EngineKind engine, const GpuDevice* except = nullptr) const;

    /// Releases the device's clocks because playback is paused or has ended, and remembers them for `Resume`.
    /// Clocks that the driver refuses to release stay held.
    Status Pause(GpuDevice& device);
    void Resume(GpuDevice& device);
    /// Drops what `Pause` remembered, because the next video needs other clocks.
    void ForgetPaused(const GpuDevice& device);
    /// Releases and forgets the device's clocks. The device may be destroyed afterwards.
    void End(GpuDevice& device);

private:
    struct Holder {
        GpuDevice* device;
        EngineKind engine;
        ClockRequest held;    ///< granted by the driver; all 0 for none
        ClockRequest paused;  ///< released by `Pause`; all 0 for none
    };

    /// The latest request of a video processor.
    struct Show {
        const GpuDevice* device;
        uint32_t processor;
        int64_t lastPicture;  ///< when it came, in `platform::Ticks`
        ClockRequest needed;
    };

    Holder& Find(GpuDevice& device, EngineKind engine);

    const Request request_;
    std::vector<Holder> holders_;
    std::vector<Show> shows_;
};

}  // namespace mmd
