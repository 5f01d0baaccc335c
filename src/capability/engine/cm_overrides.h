#pragma once

#include "capability/engine/cm_mode_state.h"

namespace mmd {

class Settings;

/// What the settings make of features that a use case supports.
void ApplySupportOverrides(const Settings& settings, CmModeState& modes);
/// What they make of those that run. Modes that the settings alone support run as they are wanted.
void ApplyModeOverrides(const Settings& settings, const CmModeState& wanted, CmModeState& modes);

}  // namespace mmd
