#pragma once

#include "capability/engine/feature_modes.h"

namespace mmd {

class Settings;
struct UserChoices;

// Developers can set in which modes features run. These functions replace the modes that were found, first
// for the `BandwidthEngine`, then for the `UseCaseEngine`.

/// Replaces modes that a feature level of the bandwidth model supports by those in the settings. Returns true
/// if the control panel shows a feature whose modes have changed.
bool ApplyLevelOverrides(const Settings& settings, FeatureModes& modes);
/// Replaces modes that run by those in the settings. Features that only the settings support run as the user
/// wants them. `user` holds the user's choices as modes.
void ApplyRunningOverrides(const Settings& settings, const UserChoices& choices, const FeatureModes& user,
                           FeatureModes& modes);

/// Replaces supported modes by those in the settings, and adds the modes that the settings want to run.
void ApplySupportOverrides(const Settings& settings, FeatureModes& modes);
/// Replaces running modes by those in the settings. Some features without such a setting run in the `wanted`
/// mode if the settings support it.
void ApplyModeOverrides(const Settings& settings, const FeatureModes& wanted, FeatureModes& modes);

}  // namespace mmd
