#pragma once

#include <vector>

#include "simulator/bitstream/bits.h"
#include "simulator/player/frame.h"

namespace sim {

/// Decode a whole stream the usual way, parameter sets included. Pictures come in output order.
std::vector<Frame> DecodeH264(ByteView stream);
std::vector<Frame> DecodeHevc(ByteView stream);
/// In the order in which they are coded.
std::vector<Frame> DecodeH264AsCoded(ByteView stream);
/// One image; its chroma planes are as large as the luma plane, with samples repeated where they are shared.
Frame DecodeJpeg(ByteView image);

}  // namespace sim
