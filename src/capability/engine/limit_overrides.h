#pragma once

#include "capability/engine/feature_modes.h"

namespace mmd {

class Settings;

void OverrideLimits(const Settings& settings, FeatureModes::ComposingLimits& limits);

}  // namespace mmd
