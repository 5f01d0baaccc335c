#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "module/adapter_info.h"
#include "power/held_clocks.h"
#include "services/status.h"

namespace mmd {

class AdapterCore;
class GpuDevice;

/// Requests the clocks that the running video features need from the driver: higher ones at once, lower ones
/// after ten lower requests in a row, so that clocks don't change with each picture. Clocks are in MHz.
///
/// Some drivers take one request for a whole device, others one for each context of a GPU engine. On some
/// GPUs, a "power floor" replaces the clocks: while videos play, fixed limits from the settings are
/// requested, within which the driver chooses the clocks.
class ClockRequests {
public:
    explicit ClockRequests(AdapterCore& adapter) : adapter_(adapter) {}

    /// Handles of the contexts' power states, for drivers that take a request for each.
    void AddContext(uint32_t handle);
    bool RemoveContext(uint32_t handle);

    void SetPowerFloor(bool isUsed) { hasPowerFloor_ = isUsed; }
    bool HasPowerFloor() const { return hasPowerFloor_; }

    /// Requests clocks for the next picture of a video processor. `needed` is empty if the video needs none.
    Status Request(GpuDevice& device, uint32_t processor, const std::optional<EngineClocks>& needed);
    /// The next request may lower the clocks at once.
    void ForgetHistory() { history_ = {}; }
    /// The highest clocks that the driver has granted to any device.
    EngineClocks Granted() const;
    HeldClocks& Held() { return held_; }

private:
    bool AsksForDevice() const;
    Status Send(GpuDevice& device, EngineKind engine, const ClockRequest& request);
    Status SendFloor(GpuDevice& device, bool isWanted);

    AdapterCore& adapter_;
    bool hasPowerFloor_ = false;
    std::vector<uint32_t> contexts_;          ///< handles of their power states
    std::array<EngineClocks, 10> history_{};  ///< the last requests
    size_t next_ = 0;                         ///< the index in `history_` that is replaced next
    HeldClocks held_{[this](GpuDevice& device, EngineKind engine, const ClockRequest& request) {
        return Send(device, engine, request);
    }};
};

}  // namespace mmd
