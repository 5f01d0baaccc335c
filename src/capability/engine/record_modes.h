#pragma once

#include "capability/engine/feature_modes.h"
#include "mmd/capability_record.h"

namespace mmd {

// A `CapabilityRecord` describes a use case: the features that a GPU runs for certain streams.

/// Replaces `modes` by those of the use case. Features about which it says nothing keep theirs.
void TakeModes(const CapabilityRecord& record, FeatureModes& modes);
/// Adds the modes of the use case to `modes`.
void AddModes(const CapabilityRecord& record, FeatureModes& modes);
/// Replaces `modes` by those of the features that are set in `from`.
void CopySetModes(const FeatureModes& from, FeatureModes& modes);

/// Whether the use case has the wanted modes. Frame rate conversion and some other features don't count.
bool IsCompatible(const FeatureModes& wanted, const CapabilityRecord& record);
/// Turns off what isn't wanted, leaves the best of several modes, and sets `activeMask`.
void CutToWanted(const FeatureModes& wanted, FeatureModes& chosen);

}  // namespace mmd
