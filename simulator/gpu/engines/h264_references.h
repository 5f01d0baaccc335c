#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "simulator/bitstream/h264_syntax.h"

namespace sim {

/// A reference picture in a message.
struct KeptPicture {
    uint32_t place;  ///< index in the message's list
    bool longTerm;
    uint32_t frameNum;  ///< or LongTermFrameIdx
    std::array<int32_t, 2> orderCounts;
    uint32_t fields;  ///< fields that are references: 1 top, 2 bottom
};

/// Returns which references a slice can use, as a mask of their indices. Most slices have shorter lists than
/// the DPB.
uint32_t FindNamed(const std::vector<KeptPicture>& kept, const h264::SliceHeader& slice, int32_t orderCount,
                   uint32_t maxFrameNum);

}  // namespace sim
