#include "capability/engine/bandwidth_overrides.h"

#include <algorithm>
#include <array>
#include <optional>

#include "capability/engine/limit_overrides.h"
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

/// Sets of modes that the setting `CmMode_FeatureSet` selects by their index, with a column for each feature.
/// `vq_feature.h` and `deinterlacing.h` name the modes.
constexpr std::array kPresetColumns{Deinterlace,   Scaling,         Pulldown,     Denoise,
                                    DetailEnhance, DynamicContrast, StaticGamma,  MosquitoNR,
                                    FalseContour,  CameraShake,     FrameRateConv};
constexpr std::array<std::array<uint8_t, kPresetColumns.size()>, 8> kPresets{{
    {1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0},  // set 0: simple deinterlacing
    {4, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0},  // 1: motion-adaptive deinterlacing, scaling, pulldown removal
    {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0},  // 2: nothing
    {4, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0},  // 3: as 1, and denoising, details, contrast and gamma
    {4, 1, 1, 1, 1, 1, 1, 0, 0, 2, 0},  // 4: as 3, and stabilisation
    {8, 1, 1, 1, 2, 1, 1, 2, 2, 0, 0},  // 5: as 3 with better methods; also removes mosquito noise, banding
    {8, 1, 1, 1, 2, 1, 1, 2, 2, 2, 0},  // 6: as 5, and stabilisation
    {8, 1, 1, 1, 2, 1, 1, 2, 2, 0, 2},  // 7: as 5, and frame rate conversion
}};

/// Replaces all modes by the selected set. False if the setting selects none.
bool TakePreset(const Settings& settings, FeatureModes& modes) {
    const auto preset = OverrideOf(settings, Setting::CmMode_FeatureSet);
    if (!preset) return false;
    modes = {};
    if (*preset < kPresets.size()) {
        for (size_t i = 0; i < kPresetColumns.size(); ++i) modes[kPresetColumns[i]] = kPresets[*preset][i];
    }
    return true;
}

}  // namespace

/// Replaces supported modes by those in the settings. Returns whether the control panel shows a difference.
bool ApplyLevelOverrides(const Settings& settings, FeatureModes& modes) {
    if (TakePreset(settings, modes)) return true;
    modes[YuvPcomShaders] = OverrideOf(settings, Setting::ForceXvYCC).value_or(modes[YuvPcomShaders]);
    bool changesPanel = false;
    for (const VqFeatureRule& rule : kVqFeatureRules) {
        uint32_t& value = modes[rule.feature];
        const auto supported = OverrideOf(settings, rule.supported);
        const auto mode = OverrideOf(settings, rule.mode);
        if (supported) value = *supported;
        if (mode) value = rule.feature == Deinterlace ? *mode : value | *mode;
        changesPanel |= (supported || mode) && std::ranges::find(kHidden, rule.feature) == std::end(kHidden);
    }
    return changesPanel;
}

/// Replaces running modes by those in the settings. What only the settings support runs as the user wants.
void ApplyRunningOverrides(const Settings& settings, const UserChoices& choices, const FeatureModes& user,
                           FeatureModes& modes) {
    FeatureModes forced;  // what the settings alone support
    ApplyLevelOverrides(settings, forced);

    const auto modeOf = [&](VqFeature feature) { return OverrideOf(settings, RuleOf(feature).mode); };
    // `countsAsActive`: the feature is one of those in `activeMask`.
    const auto take = [&](VqFeature feature, std::optional<uint32_t> value, bool countsAsActive) {
        if (value) modes[feature] = *value;
        if (countsAsActive) modes.activeMask |= modes[feature];
    };
    for (const VqFeature feature : {Decode1stStream, Decode2ndStream, YUY2ToNV12, Scaling, MCOM, Deinterlace})
        take(feature, modeOf(feature), /*countsAsActive=*/false);
    if (const auto mode = modeOf(TrueWhite)) take(TrueWhite, mode, /*countsAsActive=*/true);
    take(YuvPcomShaders, OverrideOf(settings, Setting::ForceXvYCC), /*countsAsActive=*/false);
    take(YuvPcomShaders, modeOf(YuvPcomShaders), /*countsAsActive=*/false);

    OverrideLimits(settings, modes.pcomLimits);

    // Features with several modes run in the one that the settings support, if the user has turned them on.
    for (const VqFeature feature : {DetailEnhance, MosquitoNR, FalseContour, DynamicContrast, Denoise}) {
        auto value = modeOf(feature);
        if (!value && choices.*RuleOf(feature).choice && forced[feature] != 0) value = forced[feature];
        take(feature, value, /*countsAsActive=*/true);
    }
    // The others run in the user's mode, if the settings support that.
    for (const VqFeature feature :
         {CameraShake, FrameRateConv, ComprArtifRemov, DeBlock, ColorRange, StaticGamma, BlueStretch,
          ColorStretch, FleshtoneEnhance, ColorVibrance, Pulldown, LCDOverdrive}) {
        auto value = modeOf(feature);
        if (!value && (forced[feature] & user[feature]) == user[feature]) value = user[feature];
        take(feature, value, feature != Pulldown && feature != LCDOverdrive);
    }
    auto demo = modeOf(DemoMode);
    if (!demo && forced[DemoMode] != 0) demo = user[DemoMode];
    take(DemoMode, demo, /*countsAsActive=*/true);
    TakePreset(settings, modes);
}

}  // namespace mmd
