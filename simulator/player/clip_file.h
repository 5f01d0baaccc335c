#pragma once

#include <string>
#include <vector>

#include "simulator/bitstream/bits.h"
#include "simulator/player/frame.h"

namespace sim {

/// Loads one of the clips that the build makes, such as "h264_main.h264". Throws if there is none.
ByteList LoadClip(const std::string& name);

/// Splits the file of a codec without start codes. It consists of packets, each with its length before it as
/// a 32-bit number. Throws std::runtime_error if the lengths are wrong.
std::vector<ByteView> SplitPackets(ByteView stream);

/// The correct pictures of a clip in output order, from its encoder or from another decoder.
std::vector<Frame> LoadPictures(const std::string& name);

}  // namespace sim
