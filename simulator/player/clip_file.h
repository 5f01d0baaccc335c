#pragma once

#include <string>
#include <vector>

#include "simulator/bitstream/bits.h"
#include "simulator/player/frame.h"

namespace sim {

/// One of the clips that the build makes, for example "h264_main.h264". Throws when there is none.
ByteList LoadClip(const std::string& name);

/// Streams that don't show where their pictures end lie in the file as packets, each behind its length as a
/// 32-bit number. Throws std::runtime_error when the lengths don't fit.
std::vector<ByteView> SplitPackets(ByteView stream);

/// The pictures that a decoder must make of a clip, in output order, as its coder or another maker's decoder
/// has them.
std::vector<Frame> LoadPictures(const std::string& name);

}  // namespace sim
