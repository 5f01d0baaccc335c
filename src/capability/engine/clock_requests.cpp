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

/// Forgets the power state of a context. False if it isn't known.
bool ClockRequests::RemoveContext(uint32_t handle) {
    if (handle == 0) return true;
    ForgetHistory();
    const auto context = std::ranges::find(contexts_, handle);
    if (context == contexts_.end()) return false;
    contexts_.erase(context);
    return true;
}

/// Whether the driver takes requests for devices, not for contexts. The setting's name says the opposite.
bool ClockRequests::AsksForDevice() const {
    constexpr uint32_t kFirstFamily = 120;
    return adapter_.GetSettings().IsOn(Setting::Cm_EnableContextBasedPowerManagement) &&
           adapter_.Info().GetFamilyId() >= kFirstFamily;
}

EngineClocks ClockRequests::Granted() const {
    const ClockRequest highest = held_.Highest(EngineKind::Graphics);
    return {highest.engine / kClockUnitsPerMHz, highest.memory / kClockUnitsPerMHz};
}

/// Requests clocks for what a video processor shows: higher ones at once, lower ones if the last ten agree.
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
    // Holding a clock makes `Send` request the power floor. Its release, after the last video, ends it.
    if (hasPowerFloor_) {
        const uint32_t lowest = settings.GetValue(Setting::Cm_SclkFloor);
        return held_.Hold(device, EngineKind::Graphics, {.engine = lowest * kClockUnitsPerMHz});
    }
    history_[next_] = clocks;
    next_ = (next_ + 1) % history_.size();
    // Lower clocks have to wait until none of the last requests was higher.
    const EngineClocks granted = Granted();
    if (clocks.engine <= granted.engine && clocks.memory <= granted.memory) {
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

/// Sends a request of `held_` to the driver: for the device, as a power floor, or for each context.
Status ClockRequests::Send(GpuDevice& device, EngineKind engine, const ClockRequest& request) {
    if (engine != EngineKind::Graphics || (AsksForDevice() && !hasPowerFloor_))
        return adapter_.PowerQueue().RequestSystemClocks(device, request, /*mode=*/0, engine);
    // All devices share the contexts, so what the others still need is part of the request.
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

/// Requests the limits from the settings, or ends them (all 0). Does nothing if the settings lack one.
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
