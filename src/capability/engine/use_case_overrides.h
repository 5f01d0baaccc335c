#pragma once

#include "capability/engine/feature_modes.h"

namespace mmd {

class Settings;

/// What the settings make of features that a use case supports.
void ApplySupportOverrides(const Settings& settings, FeatureModes& modes);
/// What they make of those that run. Modes that the settings alone support run as they are wanted.
void ApplyModeOverrides(const Settings& settings, const FeatureModes& wanted, FeatureModes& modes);

}  // namespace mmd
