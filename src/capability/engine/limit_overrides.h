#pragma once

#include "capability/engine/feature_modes.h"

namespace mmd {

class Settings;

/// Replaces limits of frames that kernels compose by those in the settings.
void OverrideLimits(const Settings& settings, FeatureModes::ComposingLimits& limits);

}  // namespace mmd
