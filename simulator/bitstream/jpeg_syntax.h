#pragma once

#include <optional>
#include <vector>

#include "simulator/bitstream/bits.h"

namespace sim::jpeg {

/// What the frame header (SOF) of a JPEG image contains.
struct FrameHeader {
    uint32_t width = 0, height = 0;
    /// Sampling factors of each component: horizontal in the upper four bits, vertical in the lower ones.
    std::vector<uint8_t> sampling;

    /// Whether chroma is subsampled as in 4:2:0.
    bool HalvesChroma() const;
};

/// Returns nothing if the image has no valid frame header.
std::optional<FrameHeader> ReadFrameHeader(ByteView image);

/// Splits a Motion JPEG stream into its images.
std::vector<ByteView> SplitImages(ByteView stream);

}  // namespace sim::jpeg
