#pragma once

#include <array>
#include <optional>

#include "capability/engine/feature_modes.h"
#include "capability/sysinfo/user_choices.h"
#include "mmd/capability_record.h"

namespace mmd {

enum class Setting : uint32_t;

/// Where the other parts of the library have a feature's modes: use cases, settings, and the user's choices.
struct VqFeatureRule {
    VqFeature feature;
    uint32_t FeaturePart::*recordWord = nullptr;  ///< its field in use cases; null if these don't have it
    std::optional<Setting> supported{};           ///< replaces the modes that the GPU supports
    std::optional<Setting> mode{};                ///< replaces the modes that run
    bool UserChoices::*choice = nullptr;          ///< the user's switch; null if there is none
    uint32_t modesWhenOn = 0;                     ///< the modes that the switch allows
};

/// In the order of `VqFeature`.
extern const std::array<VqFeatureRule, kVqFeatureCount> kVqFeatureRules;

inline const VqFeatureRule& RuleOf(VqFeature feature) {
    return kVqFeatureRules[static_cast<size_t>(feature)];
}

/// Converts the user's choices to modes, except for stabilisation, which each engine does differently.
/// Deinterlacing is unset if the user leaves the method to the library.
FeatureModes ModesOf(const UserChoices& choices);

/// The method of deinterlacing for an application that wants `method`: the user's choice if that is simpler.
uint32_t DeinterlacingFor(uint32_t method, const UserChoices& choices);

}  // namespace mmd
