#include "power/context_clocks.h"

#include <algorithm>
#include <optional>

#include "mmd/driver_answers.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "power/decode_power_queue.h"

namespace mmd {
namespace {

constexpr uint32_t kFirstFamilyWithRequests = 120;

/// What engines need of the clocks.
enum class Need : uint8_t { Nothing, DriversChoice, Fixed, FirstEncoder, SecondEncoder };

/// GPUs whose clocks are too low for the older encoders, unless somebody asks.
bool IsSlow(const AdapterInfo& info) { return info.GetRevisionId() >= 40 && info.GetRevisionId() <= 49; }

Need NeedOf(const AdapterInfo& info, EngineKind engine, ClockRules rules) {
    const bool isDxx = rules == ClockRules::Dxx;
    const bool hasRequests = info.GetFamilyId() >= kFirstFamilyWithRequests;
    if (isDxx && !hasRequests) return Need::Nothing;
    switch (engine) {
        case EngineKind::FirstEncode:
        case EngineKind::FastFirstEncode:
        case EngineKind::OldDisplayEncode:
        case EngineKind::Encode10:
            return IsSlow(info) ? Need::FirstEncoder : Need::Nothing;
        case EngineKind::DisplayEncode:
        case EngineKind::Encode11:
            return isDxx && IsSlow(info) ? Need::FirstEncoder : Need::Nothing;
        case EngineKind::Plain3:
            return isDxx && info.GetFamilyId() == 130 ? Need::Fixed : Need::Nothing;
        case EngineKind::Graphics:
        case EngineKind::Plain2:
        case EngineKind::Plain7:
        case EngineKind::Register:
            return Need::Nothing;
        case EngineKind::SimpleEncode:
            return isDxx || !hasRequests ? Need::Nothing : Need::DriversChoice;
        case EngineKind::EncodingDecode:
        case EngineKind::SecondEncodingDecode:
            return hasRequests ? Need::SecondEncoder : Need::Nothing;
        default:
            return hasRequests ? Need::DriversChoice : Need::Nothing;
    }
}

/// Empty when the clocks are high enough as they are. The memory has to be the faster one, so neither may be
/// taken for the other, though the driver names both in one row.
std::optional<EngineClocks> ClocksOfFirstEncoder(const LevelClocks& now) {
    constexpr EngineClocks kLeast{.engine = 85'000, .memory = 100'000};
    if (now.lowestEngine >= kLeast.engine && now.lowestMemory >= kLeast.memory) return {};
    return EngineClocks{std::max(now.lowestEngine, kLeast.engine), std::max(now.lowestMemory, kLeast.memory)};
}

EngineClocks ClocksOfSecondEncoder(const AdapterInfo& info, EngineClocks clocks, ClockRules rules) {
    const auto limited = [](const EngineClocks& wanted) {
        return EngineClocks{std::min(wanted.engine, 70'000u), std::min(wanted.memory, 100'000u)};
    };
    if (info.GetFamilyId() == 130) return limited(clocks);
    // Some drivers answer in MHz.
    constexpr uint32_t kLowestPlausible = 20'000;
    const auto isInMHz = [](uint32_t clock) { return clock != 0 && clock < kLowestPlausible; };
    if (IsSlow(info) && isInMHz(clocks.engine) && isInMHz(clocks.memory)) {
        clocks = {clocks.engine * kClockUnitsPerMHz, clocks.memory * kClockUnitsPerMHz};
    }
    return rules == ClockRules::Dxx ? limited(clocks) : clocks;
}

/// Leaves the choice to the driver where nothing is known. Empty when there is nothing to ask for.
Status ChooseClocks(GpuDevice& device, Need need, ClockRules rules, std::optional<EngineClocks>& clocks) {
    const AdapterInfo& info = InfoOf(device);
    const bool isDxx = rules == ClockRules::Dxx, isSecond = need == Need::SecondEncoder;
    const bool isKnown =
        isSecond ? !isDxx || info.GetFamilyId() == 130 || IsSlow(info) : need == Need::FirstEncoder;
    clocks = need == Need::Fixed ? EngineClocks{100'000, 100'000} : EngineClocks{};
    if (!isKnown) return Status::Ok;
    if (isSecond && device.UsesClockTable()) {
        clocks = ClocksOfSecondEncoder(info, info.GetCachedClocks(device), rules);
        return Status::Ok;
    }
    const std::optional<LevelClocks> told = info.GetLevelClocks(device, 0);
    if (!told && isDxx) return Status::Failed;
    const LevelClocks now = told.value_or(LevelClocks{});
    clocks =
        isSecond ? ClocksOfSecondEncoder(info, {now.engine, now.memory}, rules) : ClocksOfFirstEncoder(now);
    return Status::Ok;
}

}  // namespace

Status RequestContextClocks(GpuDevice& device, EngineKind engine, ClockRules rules) {
    const Need need = NeedOf(InfoOf(device), engine, rules);
    if (need == Need::Nothing) return Status::Ok;
    std::optional<EngineClocks> clocks;
    Status status = ChooseClocks(device, need, rules, clocks);
    if (status != Status::Ok || !clocks) return status;

    DecodePowerQueue& queue = device.Adapter().PowerQueue();
    const bool takesOffers =
        rules == ClockRules::Dx9 || need == Need::FirstEncoder || need == Need::SecondEncoder;
    EngineClocks offered;
    status = queue.RequestDecodeClocks(device, {.engine = clocks->engine, .memory = clocks->memory}, 0,
                                       engine, &offered);
    if (status == Status::Adjusted && takesOffers) {
        status = queue.RequestDecodeClocks(device, {.engine = offered.engine, .memory = offered.memory}, 0,
                                           engine);
    }
    // An engine runs all the same with what the driver offers.
    return status == Status::Adjusted ? Status::Ok : status;
}

}  // namespace mmd
