#pragma once

#include <cstdint>
#include <optional>

#include "capability/engine/cm_mode_state.h"
#include "services/settings.h"

namespace mmd {

/// What a setting puts in place of a decision; empty when there is no such setting, or nobody set it.
std::optional<uint32_t> OverrideOf(const Settings& settings, std::optional<Setting> setting);
void OverrideLimits(const Settings& settings, CmModeState::PcomLimits& limits);

}  // namespace mmd
