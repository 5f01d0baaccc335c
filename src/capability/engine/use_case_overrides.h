#pragma once

#include "capability/engine/feature_modes.h"

namespace mmd {

class Settings;

/// Replaces supported modes by those in the settings, and adds the modes that the settings want to run.
void ApplySupportOverrides(const Settings& settings, FeatureModes& modes);
/// Replaces running modes by those in the settings. Some features without such a setting run in the `wanted`
/// mode if the settings support it.
void ApplyModeOverrides(const Settings& settings, const FeatureModes& wanted, FeatureModes& modes);

}  // namespace mmd
