#pragma once

#include "capability/engine/cm_mode_state.h"
#include "services/settings.h"

namespace mmd {

void OverrideLimits(const Settings& settings, CmModeState::PcomLimits& limits);

}  // namespace mmd
