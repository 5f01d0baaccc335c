#pragma once

#include <vector>

#include "simulator/bitstream/bits.h"

namespace sim {

/// Splits an H.264 or HEVC stream into its NAL units, without start codes and the zeros around them.
std::vector<ByteView> SplitUnits(ByteView stream);
/// The same for MPEG-2 and MPEG-4, whose units may end with zeros.
std::vector<ByteView> SplitMpegUnits(ByteView stream);

/// Removes the emulation prevention bytes.
ByteList Unescape(ByteView unit);

/// Whether SEI messages contain a recovery point: decoders can start with the next picture, though it refers
/// to earlier ones, and are right some pictures later. `messages` is the NAL unit after its header.
bool HasRecoveryPoint(ByteView messages);

/// Appends a start code and the payload, with emulation prevention bytes.
void AppendUnit(ByteList& stream, ByteView payload);

}  // namespace sim
