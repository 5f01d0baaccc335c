#pragma once

#include "capability/engine/feature_modes.h"
#include "mmd/capability_record.h"

namespace mmd {

// A `CapabilityRecord` describes a use case: the features that a GPU runs for certain streams.

/// Bits of a use case's `decodeType`: it runs without decode streams, or with them.
enum DecodeType : uint32_t { kWithoutDecoding = 1, kBesideDecoding = 2 };
/// Whether the use case is a candidate. Basic use cases (`usable` 0) only run if no candidate fits.
inline bool IsCandidate(const CapabilityRecord& record) {
    return record.mode.usable >= 1 && record.mode.usable <= 3;
}

/// Replaces `modes` by those of the use case. Features about which it says nothing keep theirs.
void TakeModes(const CapabilityRecord& record, FeatureModes& modes);
/// Adds the modes of the use case to `modes`.
void AddModes(const CapabilityRecord& record, FeatureModes& modes);
/// Replaces `modes` by those of the features that are set in `from`.
void CopySetModes(const FeatureModes& from, FeatureModes& modes);

/// Whether the use case has the wanted modes of the most important features.
bool IsCompatible(const FeatureModes& wanted, const CapabilityRecord& record);
/// Turns off what isn't wanted, and leaves the best of several modes. Features that aren't set in `wanted`
/// keep theirs, except for stabilisation, which is off then.
void CutToWanted(const FeatureModes& wanted, FeatureModes& chosen);

}  // namespace mmd
