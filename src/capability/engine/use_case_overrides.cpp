#include "capability/engine/use_case_overrides.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "capability/engine/deinterlacing.h"
#include "capability/engine/limit_overrides.h"
#include "capability/engine/vq_feature_rules.h"
#include "services/setting_overrides.h"
#include "services/settings.h"

namespace mmd {
namespace {

using enum VqFeature;

/// Sets of modes that the setting `CmMode_FeatureSet` selects by their index, with a column for each feature.
/// `vq_feature.h` and `deinterlacing.h` name the modes.
constexpr std::array kSetColumns{Deinterlace,     Scaling,     Pulldown,      Denoise,    DetailEnhance,
                                 DynamicContrast, StaticGamma, FrameRateConv, CameraShake};
constexpr std::array<std::array<uint8_t, kSetColumns.size()>, 8> kFeatureSets{{
    {1, 0, 0, 0, 0, 0, 0, 0, 0},  // set 0: simple deinterlacing
    {4, 1, 1, 0, 0, 0, 0, 0, 0},  // 1: motion-adaptive deinterlacing, scaling, pulldown removal
    {4, 1, 1, 0, 0, 0, 0, 0, 2},  // 2: as 1, and stabilisation
    {4, 1, 1, 1, 1, 1, 1, 0, 0},  // 3: as 1, and denoising, details, contrast and gamma
    {4, 1, 1, 1, 1, 1, 1, 0, 2},  // 4: as 3, and stabilisation
    {8, 1, 1, 1, 2, 1, 1, 0, 0},  // 5: as 3, with better deinterlacing and details
    {8, 1, 1, 1, 2, 1, 1, 0, 2},  // 6: as 5, and stabilisation
    {8, 1, 1, 1, 2, 1, 1, 2, 0},  // 7: as 5, and frame rate conversion
}};
constexpr VqFeature kOffInSets[] = {HolisticAdapt, ComprArtifRemov, ColorVibrance,   SuperRes,
                                    DeBlock,       FalseContour,    MosquitoNR,      TrueWhite,
                                    BlueStretch,   ColorStretch,    FleshtoneEnhance};
constexpr uint32_t kSetsWithoutDemo = 3;  // the first ones turn the demonstration off

/// Replaces the modes by the selected set, if there is one. Features that no set has keep their modes.
void TakeFeatureSet(const Settings& settings, FeatureModes& modes) {
    const uint32_t number = settings.GetValue(Setting::CmMode_FeatureSet);
    if (number >= kFeatureSets.size()) return;
    for (const VqFeature feature : kOffInSets) modes[feature] = 0;
    for (size_t i = 0; i < kSetColumns.size(); ++i) modes[kSetColumns[i]] = kFeatureSets[number][i];
    if (number < kSetsWithoutDemo) modes[DemoMode] = 0;
}

/// The modes that a single large program runs, which the setting `CmMode_SilverConsolidate` prefers.
struct LargeMode {
    VqFeature feature;
    uint32_t mode;
};
constexpr LargeMode kLargeModes[] = {{Denoise, DenoiseModes::kLarge},
                                     {DynamicContrast, ContrastModes::kLarge},
                                     {DetailEnhance, DetailModes::kLarge}};

bool PrefersLargeModes(const Settings& settings) {
    return static_cast<int32_t>(settings.GetValue(Setting::CmMode_SilverConsolidate)) >= 1;
}

/// The features that run as wanted if the settings support that.
constexpr VqFeature kAsWanted[] = {ColorVibrance,    Denoise,      DetailEnhance, DynamicContrast,
                                   FleshtoneEnhance, LCDOverdrive, Pulldown,      BlueStretch,
                                   StaticGamma,      ColorRange,   DemoMode,      Deinterlace};

}  // namespace

/// Replaces supported modes by those in the settings, and adds the modes that the settings want to run.
void ApplySupportOverrides(const Settings& settings, FeatureModes& modes) {
    modes[YuvPcomShaders] = OverrideOf(settings, Setting::ForceXvYCC).value_or(modes[YuvPcomShaders]);
    for (const VqFeatureRule& rule : kVqFeatureRules) {
        uint32_t& value = modes[rule.feature];
        value = OverrideOf(settings, rule.supported).value_or(value);
        const uint32_t mode = OverrideOf(settings, rule.mode).value_or(0);
        value |= rule.feature == Deinterlace ? DeinterlacingUpTo(mode) : mode;
    }
    TakeFeatureSet(settings, modes);
    if (!PrefersLargeModes(settings)) return;
    for (const auto& [feature, mode] : kLargeModes) modes[feature] |= mode;
}

/// Replaces running modes by those in the settings, or by the wanted ones if the settings support them.
void ApplyModeOverrides(const Settings& settings, const FeatureModes& wanted, FeatureModes& modes) {
    FeatureModes forced;  // what the settings alone support
    ApplySupportOverrides(settings, forced);

    modes[YuvPcomShaders] = OverrideOf(settings, Setting::ForceXvYCC).value_or(modes[YuvPcomShaders]);
    for (const VqFeatureRule& rule : kVqFeatureRules) {
        uint32_t& value = modes[rule.feature];
        if (const auto mode = OverrideOf(settings, rule.mode)) {
            value = *mode;
        } else if (std::ranges::find(kAsWanted, rule.feature) == std::end(kAsWanted)) {
            continue;
        } else if (!wanted.IsSet(rule.feature)) {
            if (rule.feature == Deinterlace) value |= forced[Deinterlace];  // the library chooses
        } else if ((wanted[rule.feature] & ~forced[rule.feature]) == 0) {
            value = wanted[rule.feature];
        }
    }
    OverrideLimits(settings, modes.pcomLimits);
    TakeFeatureSet(settings, modes);
    if (!PrefersLargeModes(settings)) return;
    for (const auto& [feature, mode] : kLargeModes) {
        if (modes[feature] != 0) modes[feature] = mode;
    }
}

}  // namespace mmd
