#pragma once

#include "capability/engine/feature_modes.h"
#include "services/settings.h"

namespace mmd {

void OverrideLimits(const Settings& settings, FeatureModes::ComposingLimits& limits);

}  // namespace mmd
