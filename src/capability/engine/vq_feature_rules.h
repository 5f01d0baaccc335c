#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <source_location>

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

/// Logs which rule turns off an improvement that the user wants, such as noise reduction. A rule is whatever
/// limits the features that run: a setting, a missing permission, or the GPU's speed.
class TurnedOffTrace {
public:
    /// Begins a decision: all features are on until a rule turns them off.
    void Restart() { rules_ = {}; }

    /// Takes the modes that are left after a rule. The log shows the call and the lines before it, so those
    /// have to be the rule's.
    void Follow(const FeatureModes& left, const std::source_location& rule = std::source_location::current());

    /// Logs the improvements that are off after the last rule, although they are on in `wanted` and the GPU
    /// supports them. Logs each rule only once for an improvement: while an application shows two videos
    /// alternately, each frame needs a decision, and each video may have a rule of its own.
    void Log(const FeatureModes& wanted, const FeatureModes& supported);

private:
    static constexpr size_t kMostRules = 8;  ///< as many as an engine has; further ones wouldn't be logged

    /// The rule that turned each `VqFeature` off; line 0 if the feature is on.
    std::array<std::source_location, kVqFeatureCount> rules_;
    /// The lines of the rules that were logged for each `VqFeature`; 0 for unused entries, which are last.
    std::array<std::array<uint_least32_t, kMostRules>, kVqFeatureCount> loggedLines_{};
};

/// Replaces limits of frames that kernels compose by those in the settings.
void OverrideLimits(const Settings& settings, FeatureModes::ComposingLimits& limits);

/// Whether a setting turns video-quality features off for all applications.
bool IsVideoQualityForbidden(const AdapterCore& adapter);
/// Whether features may run. `needsPermission`: only if the user or a setting allows them for Direct3D 11.
bool AllowsVideoQuality(const AdapterCore& adapter, bool needsPermission);

/// The method of deinterlacing for an application that wants `method`: the user's choice if that is simpler.
uint32_t DeinterlacingFor(uint32_t method, const UserChoices& choices);

}  // namespace mmd
