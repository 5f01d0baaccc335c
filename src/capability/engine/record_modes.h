#pragma once

#include "capability/engine/cm_mode_state.h"
#include "mmd/capability_record.h"

namespace mmd {

/// The record's modes in place of those that `modes` has. What the record leaves open stays.
void TakeModes(const CmCapabilityRecord& record, CmModeState& modes);
/// Adds the record's modes.
void AddModes(const CmCapabilityRecord& record, CmModeState& modes);
/// Takes over what `from` states.
void TakeStated(const CmModeState& from, CmModeState& modes);

/// Whether the record runs the features that are wanted, in about the way that they are.
bool IsCompatible(const CmModeState& wanted, const CmCapabilityRecord& record);
/// Cuts the chosen modes down to those that are wanted, and notes which are on.
void CutToWanted(const CmModeState& wanted, CmModeState& chosen);

}  // namespace mmd
