#pragma once

#include "capability/engine/feature_modes.h"

namespace mmd {

class Settings;

/// Replaces the limits that the settings hold.
void OverrideLimits(const Settings& settings, FeatureModes::ComposingLimits& limits);

}  // namespace mmd
