#pragma once

#include <optional>
#include <vector>

#include "simulator/bitstream/bits.h"

namespace sim::jpeg {

/// What the frame header of a JPEG image says.
struct FrameHeader {
    uint32_t width = 0, height = 0;
    /// For each component: horizontal samples in the high half, vertical ones in the low half.
    std::vector<uint8_t> sampling;

    /// Whether colours have half as many samples as luma in both directions.
    bool HalvesChroma() const;
};

/// Nothing when the image has no sound frame header.
std::optional<FrameHeader> ReadFrameHeader(ByteView image);

/// The images of a stream that holds one after the other.
std::vector<ByteView> SplitImages(ByteView stream);

}  // namespace sim::jpeg
