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

// Clocks are in units of 10 kHz: 100'000 is 1 GHz.

/// The first GPU family whose drivers take clock requests for all engines.
constexpr uint32_t kFirstFamilyWithRequests = 120;

enum class Need : uint8_t {
    Nothing,        ///< there is no request
    DriversChoice,  ///< a request without clocks, so that the driver chooses them
    Fixed,          ///< always the same ones
    FirstEncode,    ///< those of the first encode engine, see `ClocksOfFirstEncode`
    EncodingDecode  ///< those of decode engines that encode, see `ClocksOfEncodingDecode`
};

/// Whether the GPU is one of those whose clocks are too low for the older encode engines without a request.
bool IsSlow(const AdapterInfo& info) { return info.GetRevisionId() >= 40 && info.GetRevisionId() <= 49; }

/// Which clocks an engine needs on this GPU, with the front end of `rules`.
Need NeedOf(const AdapterInfo& info, EngineKind engine, ClockRules rules) {
    const bool isDxx = rules == ClockRules::Dxx;
    const bool hasRequests = info.GetFamilyId() >= kFirstFamilyWithRequests;
    if (isDxx && !hasRequests) return Need::Nothing;
    switch (engine) {
        case EngineKind::FirstEncode:
        case EngineKind::FastFirstEncode:
        case EngineKind::OldDisplayEncode:
        case EngineKind::Encode10: return IsSlow(info) ? Need::FirstEncode : Need::Nothing;
        case EngineKind::DisplayEncode:
        case EngineKind::Encode11: return isDxx && IsSlow(info) ? Need::FirstEncode : Need::Nothing;
        case EngineKind::Unused3:  // no device has this engine today
            return isDxx && info.GetFamilyId() == 130 ? Need::Fixed : Need::Nothing;
        case EngineKind::Graphics:
        case EngineKind::Unused2:
        case EngineKind::Unused7:
        case EngineKind::Register: return Need::Nothing;
        case EngineKind::SimpleEncode: return isDxx || !hasRequests ? Need::Nothing : Need::DriversChoice;
        case EngineKind::EncodingDecode:
        case EngineKind::SecondEncodingDecode: return hasRequests ? Need::EncodingDecode : Need::Nothing;
        default: return hasRequests ? Need::DriversChoice : Need::Nothing;
    }
}

/// Returns the current clocks, raised to what the first encode engine needs: 850 MHz, and 1 GHz for the
/// memory. Returns nothing if they are high enough already.
std::optional<EngineClocks> ClocksOfFirstEncode(const LevelClocks& now) {
    constexpr EngineClocks kLeast{.engine = 85'000, .memory = 100'000};
    if (now.lowestEngine >= kLeast.engine && now.lowestMemory >= kLeast.memory) return {};
    return EngineClocks{std::max(now.lowestEngine, kLeast.engine), std::max(now.lowestMemory, kLeast.memory)};
}

/// Returns the clocks to request for a decode engine that encodes: the GPU's current ones (`clocks`). On
/// family 130 and with Direct3D 11, they are limited to 700 MHz, and 1 GHz for the memory.
EngineClocks ClocksOfEncodingDecode(const AdapterInfo& info, EngineClocks clocks, ClockRules rules) {
    const auto limited = [](const EngineClocks& wanted) {
        return EngineClocks{std::min(wanted.engine, 70'000u), std::min(wanted.memory, 100'000u)};
    };
    if (info.GetFamilyId() == 130) return limited(clocks);
    // Some drivers of slow GPUs answer in MHz. Values below 20'000, which is 200 MHz, can't be anything else.
    constexpr uint32_t kLowestPlausible = 20'000;
    const auto isInMHz = [](uint32_t clock) { return clock != 0 && clock < kLowestPlausible; };
    if (IsSlow(info) && isInMHz(clocks.engine) && isInMHz(clocks.memory))
        clocks = {clocks.engine * kClockUnitsPerMHz, clocks.memory * kClockUnitsPerMHz};
    return rules == ClockRules::Dxx ? limited(clocks) : clocks;
}

/// Whether the clocks to request follow from the GPU's current ones. For decode engines that encode, Direct3D
/// 11 leaves them to the driver on most GPUs.
bool DependsOnCurrent(const AdapterInfo& info, Need need, ClockRules rules) {
    if (need != Need::EncodingDecode) return need == Need::FirstEncode;
    return rules == ClockRules::Dx9 || info.GetFamilyId() == 130 || IsSlow(info);
}

/// Finds the clocks to request for `need`. They are 0 where the driver is to choose, and empty if no request
/// is necessary. Fails if they depend on the GPU's current clocks, and a Direct3D 11 device can't get these.
Status ChooseClocks(GpuDevice& device, Need need, ClockRules rules, std::optional<EngineClocks>& clocks) {
    const AdapterInfo& info = InfoOf(device);
    const bool encodesWithDecoder = need == Need::EncodingDecode;
    clocks = need == Need::Fixed ? EngineClocks{100'000, 100'000} : EngineClocks{};
    if (!DependsOnCurrent(info, need, rules)) return Status::Ok;
    if (encodesWithDecoder && device.UsesHostClockTable()) {
        clocks = ClocksOfEncodingDecode(info, info.GetCachedClocks(device), rules);
        return Status::Ok;
    }
    const std::optional<LevelClocks> answer = info.GetLevelClocks(device, 0);
    if (!answer && rules == ClockRules::Dxx) return Status::Failed;
    const LevelClocks now = answer.value_or(LevelClocks{});
    clocks = encodesWithDecoder ? ClocksOfEncodingDecode(info, {now.engine, now.memory}, rules)
                                : ClocksOfFirstEncode(now);
    return Status::Ok;
}

}  // namespace

/// Requests the clocks that an engine needs, once its context exists. If the driver offers others, requests
/// these instead, except for some engines with Direct3D 11. Only drivers know what mode 0 means.
Status RequestContextClocks(GpuDevice& device, EngineKind engine, ClockRules rules) {
    const Need need = NeedOf(InfoOf(device), engine, rules);
    if (need == Need::Nothing) return Status::Ok;
    std::optional<EngineClocks> clocks;
    Status status = ChooseClocks(device, need, rules, clocks);
    if (status != Status::Ok || !clocks) return status;

    DecodePowerQueue& queue = device.Adapter().PowerQueue();
    // The driver may offer other clocks, which count once requested. With Direct3D 11, only these two needs
    // take them.
    const bool takesOffers =
        rules == ClockRules::Dx9 || need == Need::FirstEncode || need == Need::EncodingDecode;
    EngineClocks offered;
    status = queue.RequestDecodeClocks(device, {.engine = clocks->engine, .memory = clocks->memory},
                                       /*mode=*/0, engine, &offered);
    if (status == Status::Adjusted && takesOffers) {
        status = queue.RequestDecodeClocks(device, {.engine = offered.engine, .memory = offered.memory},
                                           /*mode=*/0, engine);
    }
    // Clocks other than the requested ones are no failure: the engine runs with them, too.
    return status == Status::Adjusted ? Status::Ok : status;
}

}  // namespace mmd
