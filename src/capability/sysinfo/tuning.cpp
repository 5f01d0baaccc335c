/*
 * Overwrites single members of an already filled `GpuFacts` or `UserChoices` with values from
 * `TweakParameters`. Most members are covered by tables that pair a tweak's name with a member
 * pointer; `ReplaceAll` walks a table and lets the member's type pick the `Replace` overload. What
 * doesn't fit a table is handled by hand in `TuneDriverFacts` and the two `Tune` functions: facts
 * that may be missing, the memory size, the displays and the battery mode. Members are replaced
 * one by one, and nothing is derived anew from a tweaked value.
 */
#include "capability/sysinfo/tuning.h"

#include <string>

#include "capability/model/gpu_facts.h"
#include "capability/sysinfo/user_choices.h"
#include "services/tweak_parameters.h"

namespace mmd {
namespace {

// The current value is passed as the fallback, so a tweak that isn't set leaves the member as it
// was. Because `value` is a non-const reference, a member must have exactly the type of one
// overload; an enum or a 64-bit member doesn't compile here instead of being converted silently.
void Replace(const TweakParameters& tweaks, std::string_view name, uint32_t& value) {
    value = tweaks.GetUInt(name, value);
}
void Replace(const TweakParameters& tweaks, std::string_view name, bool& value) {
    value = tweaks.GetBool(name, value);
}
void Replace(const TweakParameters& tweaks, std::string_view name, float& value) {
    value = tweaks.GetFloat(name, value);
}

/// A member that a tweak replaces, and the tweak's name in the developers' tool.
template <typename Owner, typename T>
struct TunedValue {
    std::string_view name;
    T Owner::*value;
};

// A new row is enough to make another `uint32_t` fact tunable. Rows don't affect each other: a
// tweaked family leaves `capabilityClass` alone, and a tweaked display size leaves `desktopArea`
// alone, unless their own tweaks are set too.
constexpr TunedValue<GpuFacts, uint32_t> kFacts[] = {
    {"CM_Tweak_FamilyId", &GpuFacts::family},
    {"CM_Tweak_RevisionId", &GpuFacts::revision},
    {"CM_Tweak_DeviceId", &GpuFacts::deviceId},
    {"CM_Tweak_SubvendorId", &GpuFacts::subvendorId},
    {"CM_Tweak_CapabilityClass", &GpuFacts::capabilityClass},
    {"CM_Tweak_ComputeUnits", &GpuFacts::computeUnits},
    {"CM_Tweak_RenderBackends", &GpuFacts::renderBackends},
    {"CM_Tweak_PowerLimit", &GpuFacts::powerLimit},
    {"CM_Tweak_MemoryBusWidth", &GpuFacts::memoryWidth},
    {"CM_Tweak_MemoryChannels", &GpuFacts::memoryChannels},
    {"CM_Tweak_SharedMemoryClock", &GpuFacts::sharedMemoryClock},
    {"CM_Tweak_SidePortClock", &GpuFacts::sidePortClock},
    {"CM_Tweak_SidePortSize", &GpuFacts::sidePortSize},
    {"CM_Tweak_LinkClock", &GpuFacts::linkClock},
    {"CM_Tweak_LinkWidth", &GpuFacts::linkWidth},
    {"CM_Tweak_SystemGeneration", &GpuFacts::systemGeneration},
    {"CM_Tweak_ServicePack", &GpuFacts::servicePack},
    {"CM_Tweak_ProcessorCores", &GpuFacts::processorCores},
    {"CM_Tweak_DesktopArea", &GpuFacts::desktopArea},
    {"CM_Tweak_AreaAt60Hz", &GpuFacts::areaAt60Hz},
};
constexpr TunedValue<GpuFacts, float> kBudgets[] = {
    {"CM_Tweak_ApuThreshold", &GpuFacts::integratedBudget},
    {"CM_Tweak_DgpuQxThreshold", &GpuFacts::hybridBudget},
    {"CM_Tweak_DgpuThreshold", &GpuFacts::discreteBudget},
};
constexpr TunedValue<GpuFacts, bool> kFactSwitches[] = {
    {"CM_Tweak_HasOwnProcessor", &GpuFacts::hasOwnProcessor},
    {"CM_Tweak_IsComposed", &GpuFacts::isComposed},
    {"CM_Tweak_IsHybrid", &GpuFacts::isHybrid},
    {"CM_Tweak_SpansDisplays", &GpuFacts::spansDisplays},
};

constexpr TunedValue<EngineClocks, uint32_t> kCurrentClocks[] = {
    {"CM_Tweak_CurrentEngineClock", &EngineClocks::engine},
    {"CM_Tweak_CurrentMemoryClock", &EngineClocks::memory},
};
// Only two of the level's clocks can be tuned; `engine` and `memory` stay as reported.
constexpr TunedValue<LevelClocks, uint32_t> kPlaybackClocks[] = {
    {"CM_Tweak_PlaybackVideoClock", &LevelClocks::video},
    {"CM_Tweak_PlaybackDecodeClock", &LevelClocks::decode},
};
// `TuneDriverFacts` tests these same four members for a value. A clock added here must be added
// there too, or its tweak alone would be lost when the driver reports no highest clocks.
constexpr TunedValue<LevelClocks, uint32_t> kHighestClocks[] = {
    {"CM_Tweak_HighestEngineClock", &LevelClocks::engine},
    {"CM_Tweak_HighestMemoryClock", &LevelClocks::memory},
    {"CM_Tweak_HighestVideoClock", &LevelClocks::video},
    {"CM_Tweak_HighestDecodeClock", &LevelClocks::decode},
};

constexpr TunedValue<UserChoices, uint32_t> kChoices[] = {
    {"CM_Tweak_DeintMethod", &UserChoices::deinterlaceMethod},
    {"CM_Tweak_DynamicRange", &UserChoices::dynamicRange},
    {"CM_Tweak_DemoMode", &UserChoices::demoMode},
    {"CM_Tweak_HolisticOptions", &UserChoices::holisticOptions},
};
// `isDefaultPreset` and `mirrorsOverlays` have no row, so they keep their values. Tweaking a
// colour in `kChoiceValues` doesn't clear `hasUsualColors`; that takes its own tweak,
// `CM_Tweak_ProfileFlag`.
constexpr TunedValue<UserChoices, bool> kChoiceSwitches[] = {
    {"CM_Tweak_DeintAutoDetect", &UserChoices::isDeinterlaceAutomatic},
    {"CM_Tweak_DeintPulldown", &UserChoices::pulldown},
    {"CM_Tweak_Denoise", &UserChoices::denoise},
    {"CM_Tweak_Detail", &UserChoices::detail},
    {"CM_Tweak_ColorVibrance", &UserChoices::colorVibrance},
    {"CM_Tweak_Fleshtone", &UserChoices::fleshtone},
    {"CM_Tweak_DynamicContrast", &UserChoices::dynamicContrast},
    {"CM_Tweak_LcdOverdrive", &UserChoices::lcdOverdrive},
    {"CM_Tweak_StaticGamma", &UserChoices::staticGamma},
    {"CM_Tweak_BlueStretch", &UserChoices::blueStretch},
    {"CM_Tweak_TrueWhite", &UserChoices::trueWhite},
    {"CM_Tweak_MosquitoNoise", &UserChoices::mosquitoNoise},
    {"CM_Tweak_Deblocking", &UserChoices::deblocking},
    {"CM_Tweak_CameraShake", &UserChoices::cameraShake},
    {"CM_Tweak_CameraShakeLevel", &UserChoices::cameraShakeLevel},
    {"CM_Tweak_ShakeDetection", &UserChoices::shakeDetection},
    {"CM_Tweak_FalseContour", &UserChoices::falseContour},
    {"CM_Tweak_ColorStretch", &UserChoices::colorStretch},
    {"CM_Tweak_SuperResolution", &UserChoices::superResolution},
    {"CM_Tweak_HolisticAdapt", &UserChoices::holisticAdapt},
    {"CM_Tweak_ComprArtifRemov", &UserChoices::comprArtifRemov},
    {"CM_Tweak_FrameRateConv", &UserChoices::frameRateConv},
    {"CM_Tweak_OverridePa", &UserChoices::overridesModel},
    {"CM_Tweak_InternetVideo", &UserChoices::internetVideo},
    {"CM_Tweak_Direct3D11", &UserChoices::direct3D11},
    {"CM_Tweak_ProfileFlag", &UserChoices::hasUsualColors},
};
constexpr TunedValue<UserChoices, float> kChoiceValues[] = {
    {"CM_Tweak_LrtcCoefficient", &UserChoices::lrtcCoefficient},
    {"CM_Tweak_Brightness", &UserChoices::brightness},
    {"CM_Tweak_Contrast", &UserChoices::contrast},
    {"CM_Tweak_Hue", &UserChoices::hue},
    {"CM_Tweak_Saturation", &UserChoices::saturation},
};

// The array's reference parameter lets the compiler deduce owner, value type and length, so a
// table can't be applied to the wrong struct or read past its end.
template <typename Owner, typename T, size_t kCount>
void ReplaceAll(const TweakParameters& tweaks, const TunedValue<Owner, T> (&values)[kCount], Owner& owner) {
    for (const auto& [name, value] : values) Replace(tweaks, name, owner.*value);
}

/// Replaces what the driver reports. Tweaks for missing facts are ignored, except for the highest clocks.
void TuneDriverFacts(GpuFacts& facts, const TweakParameters& tweaks) {
    // These tests also guard the dereferencing, so they must come before each replacement.
    if (facts.memoryKind) Replace(tweaks, "CM_Tweak_MemoryKind", *facts.memoryKind);
    if (facts.currentClocks) ReplaceAll(tweaks, kCurrentClocks, *facts.currentClocks);
    if (facts.playbackClocks) ReplaceAll(tweaks, kPlaybackClocks, *facts.playbackClocks);
    // Works on a copy that starts from zeros if the driver reported nothing, so that tweaks alone
    // can supply these clocks.
    LevelClocks highest = facts.highestClocks.value_or(LevelClocks{});
    ReplaceAll(tweaks, kHighestClocks, highest);
    // With nothing reported and only an engine clock of 800 tweaked, the OR is 800 and the copy is
    // stored with zeros for the other three. Without tweaks it is 0, and the fact stays missing
    // instead of turning into clocks of zero. Reported clocks are stored in either case, even if
    // tweaks set them all to 0.
    if (facts.highestClocks || (highest.engine | highest.memory | highest.video | highest.decode) != 0)
        facts.highestClocks = highest;
}

}  // namespace

/// Replaces facts about the computer for which the developers' tool has a value.
void Tune(GpuFacts& facts, const TweakParameters& tweaks) {
    ReplaceAll(tweaks, kFacts, facts);
    ReplaceAll(tweaks, kFactSwitches, facts);
    TuneDriverFacts(facts, tweaks);
    ReplaceAll(tweaks, kBudgets, facts);
    // The setting `Cm_MinimumMClockOverride`, from which this clock comes, has precedence over the tweak.
    if (facts.lowestMemoryClock == 0) Replace(tweaks, "CM_Tweak_MemoryClockFloor", facts.lowestMemoryClock);
    constexpr uint32_t kMiBShift = 20;
    const auto size = static_cast<uint32_t>(facts.memorySize >> kMiBShift);
    // The tweak counts in MiB, and the size is written back only if that number changes, since
    // rounding down loses the rest. 1,074,266,112 bytes give 1024; without a tweak the size keeps
    // its extra 512 KiB. A tweak of 4096 gives 4,294,967,296 bytes, which is why the value is
    // widened before the shift: in 32 bits it would become 0.
    if (const uint32_t tuned = tweaks.GetUInt("CM_Tweak_MemorySize", size); tuned != size)
        facts.memorySize = uint64_t{tuned} << kMiBShift;
    // Tweaks change only the displays that are already in the list and can't add one. Numbers
    // start at 0, as in `CM_Tweak_Desktop0_Width`.
    for (size_t i = 0; i < facts.displays.size(); ++i) {
        const std::string number = std::to_string(i);
        GpuFacts::Display& display = facts.displays[i];
        // The joined name is a temporary string that lives until the call ends, long enough for
        // the `string_view` parameter. Sizes use the prefix `Desktop`, the other two values
        // `Display`.
        Replace(tweaks, "CM_Tweak_Desktop" + number + "_Width", display.width);
        Replace(tweaks, "CM_Tweak_Desktop" + number + "_Height", display.height);
        Replace(tweaks, "CM_Tweak_Display" + number + "_BPP", display.bitsPerPixel);
        Replace(tweaks, "CM_Tweak_Display" + number + "_RefreshRate", display.refreshRate);
    }
}

/// Replaces the user's choices for which the developers' tool has a value.
void Tune(UserChoices& choices, const TweakParameters& tweaks) {
    ReplaceAll(tweaks, kChoices, choices);
    ReplaceAll(tweaks, kChoiceSwitches, choices);
    ReplaceAll(tweaks, kChoiceValues, choices);
    using enum UserChoices::BatteryMode;
    const uint32_t mode = tweaks.GetUInt("CM_Tweak_BatteryMode", static_cast<uint32_t>(choices.batteryMode));
    // The number is checked before the cast, so `batteryMode` gets only values that the enum
    // names: 1 becomes `StabilizationOnly`, while 3 is ignored and the user's mode stays. This
    // relies on `All` being the highest value and on there being no gaps below it.
    if (mode <= static_cast<uint32_t>(All)) choices.batteryMode = static_cast<UserChoices::BatteryMode>(mode);
}

}  // namespace mmd
