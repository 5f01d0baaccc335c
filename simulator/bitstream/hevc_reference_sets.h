#pragma once

#include <vector>

#include "simulator/bitstream/hevc_syntax.h"

namespace sim::hevc {

/// Reads a set of its own or one that follows from those that are known. In a slice's header any of them may
/// serve to predict, else the last one; `predictedFrom` gets its entries' number.
ReferenceSet ReadReferenceSet(BitReader& in, const std::vector<ReferenceSet>& known, bool inSlice,
                              uint32_t* predictedFrom = nullptr);
void WriteReferenceSet(BitWriter& out, const ReferenceSet& set);

}  // namespace sim::hevc
