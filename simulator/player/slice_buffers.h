#pragma once

#include <vector>

#include "mmd/picture_records.h"
#include "simulator/bitstream/bits.h"

namespace sim {

/// The slices of a picture as an application hands them to a decoder: with start codes, and a list of where
/// they lie.
struct SliceBuffers {
    SliceBuffers() = default;
    explicit SliceBuffers(const std::vector<ByteView>& units);

    std::vector<mmd::HostShortSlice> slices;
    ByteList bitstream;
};

}  // namespace sim
