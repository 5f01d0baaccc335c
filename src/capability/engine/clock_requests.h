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

/// Asks the driver for the clocks that an adapter's modes need. Higher ones are asked for at once, lower ones
/// once ten requests have been lower. Clocks are in MHz.
class ClockRequests {
public:
    explicit ClockRequests(AdapterCore& adapter) : adapter_(adapter) {}

    /// For drivers that give clocks to each context of an engine.
    void AddContext(uint32_t handle);
    bool RemoveContext(uint32_t handle);

    /// The GPU keeps to a lowest clock, which takes the place of requests.
    void SetPowerFloor(bool isUsed) { hasPowerFloor_ = isUsed; }
    bool HasPowerFloor() const { return hasPowerFloor_; }

    /// For what a processor shows. Nothing: any clocks will do.
    Status Request(GpuDevice& device, uint32_t processor, const std::optional<EngineClocks>& needed);
    /// What was asked for until now doesn't keep the clocks up.
    void ForgetHistory() { history_ = {}; }
    /// The last clocks that the driver gave.
    EngineClocks Granted() const;
    HeldClocks& Held() { return held_; }

private:
    bool AsksForDevice() const;
    Status Send(GpuDevice& device, EngineKind engine, const ClockRequest& request);
    Status SendFloor(GpuDevice& device, bool isWanted);

    AdapterCore& adapter_;
    bool hasPowerFloor_ = false;
    std::vector<uint32_t> contexts_;
    std::array<EngineClocks, 10> history_{};
    size_t next_ = 0;
    HeldClocks held_{[this](GpuDevice& device, EngineKind engine, const ClockRequest& request) {
        return Send(device, engine, request);
    }};
};

}  // namespace mmd
