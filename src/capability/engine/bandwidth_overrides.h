#pragma once

#include "capability/engine/feature_modes.h"

namespace mmd {

class Settings;
struct UserChoices;

/// Replaces modes that a feature level of the bandwidth model supports by those in the settings. Returns true
/// if the control panel shows a feature whose modes have changed.
bool ApplyLevelOverrides(const Settings& settings, FeatureModes& modes);
/// Replaces modes that run by those in the settings. Features that only the settings support run as the user
/// wants them. `user` holds the user's choices as modes.
void ApplyRunningOverrides(const Settings& settings, const UserChoices& choices, const FeatureModes& user,
                           FeatureModes& modes);

}  // namespace mmd
