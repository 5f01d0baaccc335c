#pragma once

#include <vector>

#include "simulator/bitstream/bits.h"
#include "simulator/player/frame.h"

namespace sim {

/// Decode a whole stream the usual way, parameter sets included. Pictures come in output order.
std::vector<Frame> DecodeH264(ByteView stream);
std::vector<Frame> DecodeHevc(ByteView stream);
std::vector<Frame> DecodeMpeg2(ByteView stream);
std::vector<Frame> DecodeMpeg4(ByteView stream);
/// The same from packets.
std::vector<Frame> DecodeVp9(const std::vector<ByteView>& packets);
std::vector<Frame> DecodeAv1(const std::vector<ByteView>& packets);
/// One image; its chroma planes are as large as the luma plane, with samples repeated where they are shared.
Frame DecodeJpeg(ByteView image);

}  // namespace sim
