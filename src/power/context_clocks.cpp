#include "power/context_clocks.h"

#include <algorithm>
#include <optional>

#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "power/decode_power_queue.h"

namespace mmd {
namespace {

/// GPUs whose clocks are too low for the older encoders, unless somebody asks.
bool IsSlow(const AdapterInfo& info) { return info.GetRevisionId() >= 40 && info.GetRevisionId() <= 49; }

/// Empty when the clocks are high enough as they are.
std::optional<EngineClocks> ClocksOfFirstEncoder(MmdDeviceBase& device) {
    constexpr EngineClocks kLeast{.engine = 85'000, .memory = 100'000};
    if (!IsSlow(device.Adapter().Info())) return {};
    const LevelClocks now = device.Adapter().Info().GetLevelClocks(device, 0).value_or(LevelClocks{});
    if (now.lowestEngine >= kLeast.engine && now.lowestMemory >= kLeast.memory) return {};
    return EngineClocks{std::max(now.lowestEngine, kLeast.engine), std::max(now.lowestMemory, kLeast.memory)};
}

EngineClocks ClocksOfSecondEncoder(MmdDeviceBase& device, ClockRules rules) {
    const AdapterInfo& info = device.Adapter().Info();
    const bool isKnown = info.GetFamilyId() == 130 || IsSlow(info);
    if (rules == ClockRules::Dxx && !isKnown) return {};
    EngineClocks clocks;
    if (device.UseVcopForClocks()) {
        clocks = info.GetCachedClocks(device);
    } else if (const auto highest = info.GetLevelClocks(device, 0)) {
        clocks = {highest->engine, highest->memory};
    }
    const auto limited = [](const EngineClocks& wanted) {
        return EngineClocks{std::min(wanted.engine, 70'000u), std::min(wanted.memory, 100'000u)};
    };
    if (info.GetFamilyId() == 130) return limited(clocks);
    // Some drivers answer in MHz.
    constexpr uint32_t kLowestPlausible = 20'000;
    constexpr uint32_t kUnitsPerMHz = 100;
    const auto isInMHz = [](uint32_t clock) { return clock != 0 && clock < kLowestPlausible; };
    if (IsSlow(info) && isInMHz(clocks.engine) && isInMHz(clocks.memory)) {
        clocks = {clocks.engine * kUnitsPerMHz, clocks.memory * kUnitsPerMHz};
    }
    return rules == ClockRules::Dxx ? limited(clocks) : clocks;
}

/// Empty for engines that run at the clocks they find.
std::optional<EngineClocks> ClocksOf(MmdDeviceBase& device, EngineKind engine, ClockRules rules) {
    const bool isDxx = rules == ClockRules::Dxx;
    switch (static_cast<uint32_t>(engine)) {
        case 4:
        case 5:
        case 6:
        case 10:
            return ClocksOfFirstEncoder(device);
        case 9:
        case 11:
            return isDxx ? ClocksOfFirstEncoder(device) : std::nullopt;
        case 3:
            if (isDxx && device.Adapter().Info().GetFamilyId() == 130) return EngineClocks{100'000, 100'000};
            return {};
        case 17:
            if (isDxx) return {};
            break;
        case 0:
        case 2:
        case 7:
        case 20:
            return {};
        default:
            break;
    }
    if (device.Adapter().Info().GetFamilyId() < 120) return {};
    const bool isSecondEncoder = engine == EngineKind{12} || engine == EngineKind{13};
    return isSecondEncoder ? ClocksOfSecondEncoder(device, rules) : EngineClocks{};
}

}  // namespace

void RequestContextClocks(MmdDeviceBase& device, EngineKind engine, ClockRules rules) {
    const auto clocks = ClocksOf(device, engine, rules);
    if (!clocks) return;
    DecodePowerQueue& queue = device.Adapter().PowerQueue();
    EngineClocks offered;
    const Status status = queue.RequestDecodeClocks(
        device, {.engine = clocks->engine, .memory = clocks->memory}, 0, engine, &offered);
    if (status == Status::Adjusted) {
        queue.RequestDecodeClocks(device, {.engine = offered.engine, .memory = offered.memory}, 0, engine);
    }
}

}  // namespace mmd
