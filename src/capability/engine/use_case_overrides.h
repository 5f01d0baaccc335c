#pragma once

#include "capability/engine/feature_modes.h"

namespace mmd {

class Settings;

void ApplySupportOverrides(const Settings& settings, FeatureModes& modes);
/// Replaces running modes by those in the settings, or by the wanted ones if the settings support them.
void ApplyModeOverrides(const Settings& settings, const FeatureModes& wanted, FeatureModes& modes);

}  // namespace mmd
