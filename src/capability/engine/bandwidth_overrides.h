#pragma once

#include "capability/engine/feature_modes.h"

namespace mmd {

class Settings;
struct UserChoices;

/// What the settings make of features that a level of the bandwidth model supports. True when the control
/// panel should hear of it.
bool ApplyLevelOverrides(const Settings& settings, FeatureModes& modes);
/// What they make of those that run. `user` holds the user's choices as modes.
void ApplyRunningOverrides(const Settings& settings, const UserChoices& choices, const FeatureModes& user,
                           FeatureModes& modes);

}  // namespace mmd
