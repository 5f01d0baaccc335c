#pragma once

#include <vector>

#include "simulator/bitstream/bits.h"

namespace sim {

/// The units between the start codes of an H.264 or HEVC stream, without the codes and the zeros around them.
std::vector<ByteView> SplitUnits(ByteView stream);
/// The same for MPEG-2 and MPEG-4, where zeros at the end may belong to a unit.
std::vector<ByteView> SplitMpegUnits(ByteView stream);

/// The payload without the bytes that keep start codes from appearing inside it.
ByteList Unescape(ByteView unit);

/// Whether messages, which follow a unit's header, say that decoders can begin with the next picture and are
/// right some pictures later, though it refers to others.
bool HasRecoveryPoint(ByteView messages);

/// Appends a start code and the payload with those bytes put back.
void AppendUnit(ByteList& stream, ByteView payload);

}  // namespace sim
