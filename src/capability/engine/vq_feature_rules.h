#pragma once

#include <array>
#include <optional>

#include "capability/engine/feature_modes.h"
#include "capability/sysinfo/user_choices.h"
#include "mmd/capability_record.h"

namespace mmd {

class AdapterCore;
class Settings;
enum class Setting : uint32_t;

/// Where the other parts of the library have a feature's modes: use cases, settings, and the user's choices.
struct VqFeatureRule {
    VqFeature feature;
    uint32_t FeaturePart::*useCaseField = nullptr;  ///< null if use cases don't have the feature
    std::optional<Setting> supportedSetting{};      ///< replaces the modes that the GPU supports
    std::optional<Setting> runningSetting{};        ///< replaces the modes that run
    bool UserChoices::*choice = nullptr;            ///< the user's switch; null if there is none
    uint32_t modesWhenOn = 0;                       ///< the modes that may run if the user switches it on
};

/// In the order of `VqFeature`.
extern const std::array<VqFeatureRule, kVqFeatureCount> kVqFeatureRules;

inline const VqFeatureRule& RuleOf(VqFeature feature) {
    return kVqFeatureRules[static_cast<size_t>(feature)];
}

/// Converts the user's choices to modes, except for stabilisation, which each engine does differently.
/// Deinterlacing is unset if the user leaves the method to the library.
FeatureModes ModesOf(const UserChoices& choices);

/// Replaces limits of frames that kernels compose by those in the settings.
void OverrideLimits(const Settings& settings, FeatureModes::ComposingLimits& limits);

/// Whether a setting turns video-quality features off for all applications.
bool IsVideoQualityForbidden(const AdapterCore& adapter);
/// Whether features may run. `needsPermission`: only if the user or a setting allows them for Direct3D 11.
bool AllowsVideoQuality(const AdapterCore& adapter, bool needsPermission);

/// The method of deinterlacing for an application that wants `method`: the user's choice if that is simpler.
uint32_t DeinterlacingFor(uint32_t method, const UserChoices& choices);

}  // namespace mmd
