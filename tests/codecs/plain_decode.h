#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "simulator/bitstream/bits.h"

/// A picture as a player shows it: without the rows and columns that only fill up the last blocks.
struct Frame {
    uint32_t width = 0, height = 0;
    std::array<std::vector<uint16_t>, 3> planes;  // 4:2:0 unless said otherwise
};

/// Decode a whole stream the usual way, parameter sets included. Pictures come in output order.
std::vector<Frame> DecodeH264(sim::ByteView stream);
std::vector<Frame> DecodeHevc(sim::ByteView stream);
/// One image; its chroma planes are as large as the luma plane, with samples repeated where they are shared.
Frame DecodeJpeg(sim::ByteView image);
