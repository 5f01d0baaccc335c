#pragma once

#include <algorithm>
#include <span>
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

/// Networks may deliver a slice twice, the second time among those of later pictures. But a film that begins
/// again behind its parameter sets does so with the same slice as before.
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
