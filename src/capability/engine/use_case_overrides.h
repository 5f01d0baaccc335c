#pragma once

#include "capability/engine/feature_modes.h"

namespace mmd {

class Settings;

/// Replaces the modes that a use case supports by those in the settings.
void ApplySupportOverrides(const Settings& settings, FeatureModes& modes);
/// Replaces modes that run by those in the settings. Most features run as wanted if the settings support
/// that.
void ApplyModeOverrides(const Settings& settings, const FeatureModes& wanted, FeatureModes& modes);

}  // namespace mmd
