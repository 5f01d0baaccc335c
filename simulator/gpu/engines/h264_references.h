#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "simulator/bitstream/h264_syntax.h"

namespace sim {

/// A picture that is kept for others, as a message names it.
struct KeptPicture {
    uint32_t place;  ///< in the message's list
    bool longTerm;
    uint32_t frameNum;  ///< or the index of a long-term picture
    std::array<int32_t, 2> orderCounts;
    uint32_t fields;  ///< that others may refer to: 1 top, 2 bottom
};

/// Places of the pictures that a slice's blocks may name, a bit for each. Most slices know fewer than are
/// kept.
uint32_t FindNamed(const std::vector<KeptPicture>& kept, const h264::SliceHeader& slice, int32_t orderCount,
                   uint32_t maxFrameNum);

}  // namespace sim
