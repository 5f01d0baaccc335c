#pragma once

#include "capability/engine/feature_modes.h"
#include "mmd/capability_record.h"

namespace mmd {

/// The record's modes in place of those that `modes` has. What the record leaves open stays.
void TakeModes(const CapabilityRecord& record, FeatureModes& modes);
/// Adds the record's modes.
void AddModes(const CapabilityRecord& record, FeatureModes& modes);
/// Takes over what `from` states.
void CopySetModes(const FeatureModes& from, FeatureModes& modes);

/// Whether the record runs the features that are wanted, in about the way that they are.
bool IsCompatible(const FeatureModes& wanted, const CapabilityRecord& record);
/// Cuts the chosen modes down to those that are wanted, and notes which are on.
void CutToWanted(const FeatureModes& wanted, FeatureModes& chosen);

}  // namespace mmd
