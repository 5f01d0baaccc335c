#pragma once

#include <vector>

#include "simulator/bitstream/hevc_syntax.h"

namespace sim::hevc {

/// Reads st_ref_pic_set, which may be predicted from another set: in a slice header (`inSlice`) from any of
/// `known`, else from the last one. `predictedFrom` gets the number of that set's entries.
ReferenceSet ReadReferenceSet(BitReader& in, const std::vector<ReferenceSet>& known, bool inSlice,
                              uint32_t* predictedFrom = nullptr);
void WriteReferenceSet(BitWriter& out, const ReferenceSet& set);

}  // namespace sim::hevc
