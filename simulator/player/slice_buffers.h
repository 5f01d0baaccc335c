#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "mmd/picture_records.h"
#include "simulator/bitstream/bits.h"

namespace sim {

/// A picture's slices as an application passes them to a decoder: the data with start codes, and a list of
/// their positions.
struct SliceBuffers {
    SliceBuffers() = default;
    explicit SliceBuffers(const std::vector<ByteView>& units);

    std::vector<mmd::HostShortSlice> slices;
    ByteList bitstream;
};

/// Whether a slice was already received: networks may deliver one twice, also among those of later pictures.
/// After new parameter sets only the last picture counts, since a stream may start again with the same slice.
template <typename Picture>
bool CameBefore(ByteView unit, std::span<const Picture> pictures, bool isBehindSets) {
    const size_t latest = isBehindSets ? 1 : 3;
    return std::ranges::any_of(
        pictures.last(std::min(latest, pictures.size())), [unit](const Picture& picture) {
            return std::ranges::any_of(picture.slices,
                                       [unit](ByteView slice) { return std::ranges::equal(slice, unit); });
        });
}

}  // namespace sim
