#pragma once

#include <vector>

#include "simulator/bitstream/bits.h"
#include "simulator/player/frame.h"

namespace sim {

/// Decode a whole stream in software, and return its pictures in output order: what the simulated engine has
/// to match.
std::vector<Frame> DecodeH264(ByteView stream);
std::vector<Frame> DecodeHevc(ByteView stream);
/// The same in decoding order.
std::vector<Frame> DecodeH264AsCoded(ByteView stream);
/// Decodes an image to 4:4:4, with repeated chroma samples if it is subsampled.
Frame DecodeJpeg(ByteView image);

}  // namespace sim
