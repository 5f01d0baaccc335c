#include "capability/engine/use_case_overrides.h"

#include <algorithm>
#include <iterator>

#include "capability/engine/deinterlacing.h"
#include "capability/engine/vq_feature_rules.h"
#include "services/setting_overrides.h"
#include "services/settings.h"

namespace mmd {
namespace {

using enum VqFeature;

/// The sets of modes among which the setting `CmMode_FeatureSet` chooses.
constexpr ModeRow kFeatureSets[] = {
    // Set 0 to 7.
    {{1, 4, 4, 4, 4, 8, 8, 8}, Deinterlace},  // bits of `DeintMode`: `Bob`, `MA2`, `CAF7Y`
    {{0, 1, 1, 1, 1, 1, 1, 1}, Scaling},
    {{0, 1, 1, 1, 1, 1, 1, 1}, Pulldown},
    {{0, 0, 0, 1, 1, 1, 1, 1}, Denoise},
    {{0, 0, 0, 1, 1, 2, 2, 2}, DetailEnhance},  // `kDrawn`, `kByKernels`
    {{0, 0, 0, 1, 1, 1, 1, 1}, DynamicContrast},
    {{0, 0, 0, 1, 1, 1, 1, 1}, StaticGamma},
    {{0, 0, 2, 0, 2, 0, 2, 0}, CameraShake},    // `ShakeModes::kNewer`
    {{0, 0, 0, 0, 0, 0, 0, 2}, FrameRateConv},  // `kWithModel`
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

/// The features that run in the wanted mode if the settings support it, even without a use case for that.
constexpr VqFeature kAsWanted[] = {ColorVibrance,    Denoise,      DetailEnhance, DynamicContrast,
                                   FleshtoneEnhance, LCDOverdrive, Pulldown,      BlueStretch,
                                   StaticGamma,      ColorRange,   DemoMode,      Deinterlace};

}  // namespace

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
    for (const auto& [feature, mode] : kLargeModes) modes[feature] |= mode;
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
    for (const auto& [feature, mode] : kLargeModes) {
        if (modes[feature] != 0) modes[feature] = mode;
    }
}

}  // namespace mmd
