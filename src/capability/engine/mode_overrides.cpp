#include "capability/engine/mode_overrides.h"

#include <algorithm>
#include <iterator>
#include <optional>

#include "capability/engine/deinterlacing.h"
#include "capability/engine/vq_feature_rules.h"
#include "services/setting_overrides.h"
#include "services/settings.h"

namespace mmd {
namespace {

using enum VqFeature;

/// The features that the control panel doesn't show.
constexpr VqFeature kHidden[] = {
    Decode1stStream, Decode2ndStream, Scaling,    YUY2ToNV12,     LCDOverdrive, MCOM,
    YuvPcomShaders,  Smrhd,           DecodeTile, ShakeDetection, SuperRes,     HolisticAdapt};

/// The sets of modes among which the setting `CmMode_FeatureSet` chooses. All other features are off.
constexpr ModeRow kPresets[] = {
    // Set 0 to 7. In set 2, everything is off.
    {{1, 4, 0, 4, 4, 8, 8, 8}, Deinterlace},  // bits of `DeintMode`: `Bob`, `MA2`, `EdgeAdaptive`
    {{0, 1, 0, 1, 1, 1, 1, 1}, Scaling},
    {{0, 1, 0, 1, 1, 1, 1, 1}, Pulldown},
    {{0, 0, 0, 1, 1, 1, 1, 1}, Denoise},
    {{0, 0, 0, 1, 1, 2, 2, 2}, DetailEnhance},  // `kDrawn`, `kByKernels`
    {{0, 0, 0, 1, 1, 1, 1, 1}, DynamicContrast},
    {{0, 0, 0, 1, 1, 1, 1, 1}, StaticGamma},
    {{0, 0, 0, 0, 0, 2, 2, 2}, MosquitoNR},     // `kByKernels`
    {{0, 0, 0, 0, 0, 2, 2, 2}, FalseContour},   // `kByKernels`
    {{0, 0, 0, 0, 2, 0, 2, 0}, CameraShake},    // `ShakeModes::kNewer`
    {{0, 0, 0, 0, 0, 0, 0, 2}, FrameRateConv},  // `kGlobalMotion`
};

/// Replaces all modes by the selected set, or by none if its number is unknown. False if none is selected.
bool TakePreset(const Settings& settings, FeatureModes& modes) {
    const auto number = OverrideOf(settings, Setting::CmMode_FeatureSet);
    if (!number) return false;
    modes = {};
    for (const ModeRow& row : kPresets)
        if (*number < row.modes.size()) modes[row.feature] = row.modes[*number];
    return true;
}

/// The sets of modes among which the setting `CmMode_FeatureSet` chooses.
constexpr ModeRow kFeatureSets[] = {
    // Set 0 to 7.
    {{1, 4, 4, 4, 4, 8, 8, 8}, Deinterlace},  // bits of `DeintMode`: `Bob`, `MA2`, `EdgeAdaptive`
    {{0, 1, 1, 1, 1, 1, 1, 1}, Scaling},
    {{0, 1, 1, 1, 1, 1, 1, 1}, Pulldown},
    {{0, 0, 0, 1, 1, 1, 1, 1}, Denoise},
    {{0, 0, 0, 1, 1, 2, 2, 2}, DetailEnhance},  // `kDrawn`, `kByKernels`
    {{0, 0, 0, 1, 1, 1, 1, 1}, DynamicContrast},
    {{0, 0, 0, 1, 1, 1, 1, 1}, StaticGamma},
    {{0, 0, 2, 0, 2, 0, 2, 0}, CameraShake},    // `ShakeModes::kNewer`
    {{0, 0, 0, 0, 0, 0, 0, 2}, FrameRateConv},  // `kGlobalMotion`
};
/// The features that are off in all sets. Those that are neither here nor in a set keep their modes.
constexpr VqFeature kOffInSets[] = {HolisticAdapt, ComprArtifRemov, ColorVibrance,   SuperRes,
                                    DeBlock,       FalseContour,    MosquitoNR,      TrueWhite,
                                    BlueStretch,   ColorStretch,    FleshtoneEnhance};
/// Sets 0 to 2 turn the demonstration off, which shows the improvements. The others keep its mode.
constexpr uint32_t kSetsWithoutDemo = 3;

/// Replaces modes by those of the selected set. Does nothing if the setting is unset or has no valid number.
void TakeFeatureSet(const Settings& settings, FeatureModes& modes) {
    const uint32_t number = settings.GetValue(Setting::CmMode_FeatureSet);
    if (number >= kFeatureSets[0].modes.size()) return;
    for (const ModeRow& row : kFeatureSets) modes[row.feature] = row.modes[number];
    for (const VqFeature feature : kOffInSets) modes[feature] = 0;
    if (number < kSetsWithoutDemo) modes[DemoMode] = 0;
}

/// The mode in which each of these features runs in a large program, one that does the work of all three. The
/// setting `CmMode_SilverConsolidate` prefers these modes.
struct CombinedMode {
    VqFeature feature;
    uint32_t mode;
};
constexpr CombinedMode kCombinedModes[] = {{Denoise, DenoiseModes::kCombined},
                                           {DynamicContrast, ContrastModes::kCombined},
                                           {DetailEnhance, DetailModes::kCombined}};

bool PrefersLargeModes(const Settings& settings) {
    return static_cast<int32_t>(settings.GetValue(Setting::CmMode_SilverConsolidate)) >= 1;
}

/// The features that run in the wanted mode if the settings support it, even without a use case for that.
constexpr VqFeature kAsWanted[] = {ColorVibrance,    Denoise,      DetailEnhance, DynamicContrast,
                                   FleshtoneEnhance, LCDOverdrive, Pulldown,      BlueStretch,
                                   StaticGamma,      ColorRange,   DemoMode,      Deinterlace};

}  // namespace

/// Replaces supported modes by those in the settings. Modes that the settings want to run are supported, too.
bool ApplyLevelOverrides(const Settings& settings, FeatureModes& modes) {
    if (TakePreset(settings, modes)) return true;
    modes[YuvPcomShaders] = OverrideOf(settings, Setting::ForceXvYCC).value_or(modes[YuvPcomShaders]);
    bool changesPanel = false;
    for (const VqFeatureRule& rule : kVqFeatureRules) {
        uint32_t& value = modes[rule.feature];
        const auto supported = OverrideOf(settings, rule.supportedSetting);
        const auto running = OverrideOf(settings, rule.runningSetting);
        if (supported) value = *supported;
        // Of deinterlacing, only the method in the settings stays. Callers add the simpler ones.
        if (running) value = rule.feature == Deinterlace ? *running : value | *running;
        const bool isHidden = std::ranges::find(kHidden, rule.feature) != std::end(kHidden);
        changesPanel |= (supported || running) && !isHidden;
    }
    return changesPanel;
}

/// Goes through all features and replaces the modes that run: first by the setting for the feature's running
/// modes. Without that, features that the setting for supported modes allows run as the user wants them.
void ApplyRunningOverrides(const Settings& settings, const UserChoices& choices, const FeatureModes& user,
                           FeatureModes& modes) {
    FeatureModes allowed;  // the modes that the settings alone support
    ApplyLevelOverrides(settings, allowed);

    const auto settingOf = [&](VqFeature feature) {
        return OverrideOf(settings, RuleOf(feature).runningSetting);
    };
    const auto replace = [&](VqFeature feature, std::optional<uint32_t> mode) {
        if (mode) modes[feature] = *mode;
    };
    const auto replaceImprovement = [&](VqFeature feature, std::optional<uint32_t> mode) {
        replace(feature, mode);
        modes.improvements |= modes[feature];
    };
    replace(YuvPcomShaders, OverrideOf(settings, Setting::ForceXvYCC));
    for (const VqFeature feature :
         {Decode1stStream, Decode2ndStream, YUY2ToNV12, Scaling, MCOM, Deinterlace, YuvPcomShaders})
        replace(feature, settingOf(feature));
    if (const auto mode = settingOf(TrueWhite)) replaceImprovement(TrueWhite, mode);

    OverrideLimits(settings, modes.pcomLimits);

    // The user only switches these on or off, so the settings choose among their modes.
    for (const VqFeature feature : {DetailEnhance, MosquitoNR, FalseContour, DynamicContrast, Denoise}) {
        auto mode = settingOf(feature);
        if (!mode && choices.*RuleOf(feature).choice && allowed[feature] != 0) mode = allowed[feature];
        replaceImprovement(feature, mode);
    }
    const auto modeOfUser = [&](VqFeature feature) {
        const auto mode = settingOf(feature);
        const bool isAllowed = (allowed[feature] & user[feature]) == user[feature];
        return !mode && isAllowed ? std::optional(user[feature]) : mode;
    };
    for (const VqFeature feature : {CameraShake, FrameRateConv, ComprArtifRemov, DeBlock, ColorRange,
                                    StaticGamma, BlueStretch, ColorStretch, FleshtoneEnhance, ColorVibrance})
        replaceImprovement(feature, modeOfUser(feature));
    for (const VqFeature feature : {Pulldown, LCDOverdrive}) replace(feature, modeOfUser(feature));
    auto demo = settingOf(DemoMode);
    if (!demo && allowed[DemoMode] != 0) demo = user[DemoMode];
    replaceImprovement(DemoMode, demo);
    TakePreset(settings, modes);
}

void ApplySupportOverrides(const Settings& settings, FeatureModes& modes) {
    modes[YuvPcomShaders] = OverrideOf(settings, Setting::ForceXvYCC).value_or(modes[YuvPcomShaders]);
    for (const VqFeatureRule& rule : kVqFeatureRules) {
        uint32_t& value = modes[rule.feature];
        value = OverrideOf(settings, rule.supportedSetting).value_or(value);
        const uint32_t running = OverrideOf(settings, rule.runningSetting).value_or(0);
        value |= rule.feature == Deinterlace ? DeinterlacingUpTo(running) : running;
    }
    TakeFeatureSet(settings, modes);
    if (!PrefersLargeModes(settings)) return;
    for (const auto& [feature, mode] : kCombinedModes) modes[feature] |= mode;
}

void ApplyModeOverrides(const Settings& settings, const FeatureModes& wanted, FeatureModes& modes) {
    FeatureModes allowed;  // the modes that the settings alone support
    ApplySupportOverrides(settings, allowed);

    modes[YuvPcomShaders] = OverrideOf(settings, Setting::ForceXvYCC).value_or(modes[YuvPcomShaders]);
    for (const VqFeatureRule& rule : kVqFeatureRules) {
        const VqFeature feature = rule.feature;
        if (const auto running = OverrideOf(settings, rule.runningSetting)) {
            modes[feature] = *running;
        } else if (std::ranges::find(kAsWanted, feature) == std::end(kAsWanted)) {
            continue;
        } else if (wanted.IsSet(feature)) {
            const bool isAllowed = (wanted[feature] & ~allowed[feature]) == 0;
            if (isAllowed) modes[feature] = wanted[feature];
        } else if (feature == Deinterlace) {  // unset: the user leaves the method to the library
            modes[Deinterlace] |= allowed[Deinterlace];
        }
    }
    OverrideLimits(settings, modes.pcomLimits);
    TakeFeatureSet(settings, modes);
    if (!PrefersLargeModes(settings)) return;
    for (const auto& [feature, mode] : kCombinedModes) {
        if (modes[feature] != 0) modes[feature] = mode;
    }
}

}  // namespace mmd
