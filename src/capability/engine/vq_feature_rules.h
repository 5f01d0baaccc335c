#pragma once

#include <array>
#include <optional>

#include "capability/engine/feature_modes.h"
#include "capability/sysinfo/user_choices.h"
#include "mmd/capability_record.h"

namespace mmd {

enum class Setting : uint32_t;

/// Where a feature's modes come from.
struct VqFeatureRule {
    VqFeature feature;
    /// Its word in the records of use cases; null for a feature that none of them knows.
    uint32_t FeaturePart::*recordWord = nullptr;
    /// Settings that replace what the GPU supports, and what runs.
    std::optional<Setting> supported{};
    std::optional<Setting> mode{};
    /// The user's switch, and all modes that it allows.
    bool UserChoices::*choice = nullptr;
    uint32_t modesWhenOn = 0;
};

/// In the order of `VqFeature`.
extern const std::array<VqFeatureRule, kVqFeatureCount> kVqFeatureRules;

inline const VqFeatureRule& RuleOf(VqFeature feature) {
    return kVqFeatureRules[static_cast<size_t>(feature)];
}

/// The user's choices as modes, each stated, in which both engines agree. An automatic choice of the method
/// of deinterlacing leaves that one open.
FeatureModes ModesOf(const UserChoices& choices);

/// The method for a stream whose application asks for one: the user's own where that costs less.
uint32_t DeinterlacingFor(uint32_t method, const UserChoices& choices);

}  // namespace mmd
