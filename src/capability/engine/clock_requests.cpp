#include "capability/engine/clock_requests.h"

#include <algorithm>

#include "capability/model/gpu_facts.h"
#include "capability/system_info.h"
#include "module/adapter_core.h"
#include "power/decode_power_queue.h"
#include "power/power_capability.h"
#include "services/settings.h"

namespace mmd {
namespace {

/// Replaces the clock by that of a setting, unless it is unset, which is -1.
void Force(uint32_t& clock, uint32_t setting) {
    if (static_cast<int32_t>(setting) >= 0) clock = setting;
}

}  // namespace

void ClockRequests::AddContext(uint32_t handle) {
    if (handle != 0) contexts_.push_back(handle);
}

/// Forgets the power state of a context. False if it isn't known; 0 stands for no power state.
bool ClockRequests::RemoveContext(uint32_t handle) {
    if (handle == 0) return true;
    ForgetHistory();
    const auto context = std::ranges::find(contexts_, handle);
    if (context == contexts_.end()) return false;
    contexts_.erase(context);
    return true;
}

/// Whether the driver takes one request for a device, and not one for each context. On newer GPUs, that is so
/// while the setting is on, although its name suggests the opposite.
bool ClockRequests::AsksForDevice() const {
    constexpr uint32_t kFirstFamily = 120;
    return adapter_.GetSettings().IsOn(Setting::Cm_EnableContextBasedPowerManagement) &&
           adapter_.Info().GetFamilyId() >= kFirstFamily;
}

EngineClocks ClockRequests::Granted() const {
    const ClockRequest highest = held_.Highest(EngineKind::Graphics);
    return {highest.engine / kClockUnitsPerMHz, highest.memory / kClockUnitsPerMHz};
}

Status ClockRequests::Request(GpuDevice& device, uint32_t processor,
                              const std::optional<EngineClocks>& needed) {
    const Settings& settings = adapter_.GetSettings();
    EngineClocks clocks;
    if (needed) {
        clocks = *needed;
        Force(clocks.engine, settings.GetValue(Setting::Cm_ForceClockEngine));
        Force(clocks.memory, settings.GetValue(Setting::Cm_ForceClockMemory));
    }
    if (!adapter_.GetSystemInfo().HasCapabilityModel()) return Status::Failed;
    // `held_` passes this clock to `Send`, which requests the power floor instead. When the last device
    // releases the clock, `Send` ends the power floor.
    if (hasPowerFloor_) {
        const uint32_t lowest = settings.GetValue(Setting::Cm_SclkFloor);
        return held_.Hold(device, EngineKind::Graphics, {.engine = lowest * kClockUnitsPerMHz});
    }
    history_[next_] = clocks;
    next_ = (next_ + 1) % history_.size();
    // Clocks only fall to the highest of the last ten requests.
    const EngineClocks granted = Granted();
    const bool isRising = clocks.engine > granted.engine || clocks.memory > granted.memory;
    if (!isRising) {
        for (const EngineClocks& earlier : history_) {
            clocks.engine = std::max(clocks.engine, earlier.engine);
            clocks.memory = std::max(clocks.memory, earlier.memory);
        }
    }
    if (settings.GetValue(Setting::Cm_DisableClockRequests) == 1) return Status::Ok;
    return held_.HoldToShow(
        device, processor,
        {.engine = clocks.engine * kClockUnitsPerMHz, .memory = clocks.memory * kClockUnitsPerMHz});
}

/// Sends a request of `held_` to the driver. Clocks for video features (`Graphics`) go to each context of a
/// GPU engine if the driver wants that, or become a power floor. All others are requested for the device.
Status ClockRequests::Send(GpuDevice& device, EngineKind engine, const ClockRequest& request) {
    const bool isForDevice = AsksForDevice() && !hasPowerFloor_;
    if (engine != EngineKind::Graphics || isForDevice)
        return adapter_.PowerQueue().RequestSystemClocks(device, request, /*mode=*/0, engine);
    // Requests for shared contexts include the highest of other devices. A floor for one device needs none.
    const ClockRequest others = AsksForDevice() ? ClockRequest{} : held_.Highest(engine, &device);
    if (hasPowerFloor_) return SendFloor(device, request != ClockRequest{} || others != ClockRequest{});
    const EngineClocks clocks{std::max(request.engine, others.engine),
                              std::max(request.memory, others.memory)};
    Status status = Status::Ok;
    for (uint32_t& context : contexts_) {
        status = RequestContextPowerState(device, clocks, context);
        if (status != Status::Ok) break;
    }
    return status;
}

/// Requests the limits from the settings, or ends them by a request of zeros. Does nothing if one isn't set.
Status ClockRequests::SendFloor(GpuDevice& device, bool isWanted) {
    const auto value = [&](Setting setting) { return adapter_.GetSettings().GetValue(setting); };
    EngineLevelLimits limits{
        .lowestEngineClock = value(Setting::Cm_SclkFloor) * kClockUnitsPerMHz,
        .fewestUnits = static_cast<uint8_t>(value(Setting::Cm_CuFloor)),
        .highestVideoClock = value(Setting::Cm_VclkCeiling) * kClockUnitsPerMHz,
        .highestDecodeClock = value(Setting::Cm_DclkCeiling) * kClockUnitsPerMHz,
    };
    if (limits.lowestEngineClock == 0 || limits.fewestUnits == 0 || limits.highestVideoClock == 0 ||
        limits.highestDecodeClock == 0) {
        return Status::Ok;
    }
    if (!isWanted) limits = {};
    if (AsksForDevice())
        return adapter_.PowerQueue().SendEngineLevelRequest(device, limits, /*mode=*/0, EngineKind::Graphics);
    Status status = Status::Ok;
    for (uint32_t& context : contexts_) {
        status = RequestContextPowerLimits(device, limits, context);
        if (status != Status::Ok) break;
    }
    return status;
}

}  // namespace mmd
