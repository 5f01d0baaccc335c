#pragma once

#include "decode/decode_environment.h"
#include "services/status.h"

namespace mmd {

class DecodeMessage;
class VideoSurface;

/// Tells the engine where the planes of a decode target lie and how they are tiled. A setting may have the
/// target laid out anew first. `isShort` leaves out what the engines with `ShortTargetDescription` do not
/// want from some codecs.
void WriteTargetDescription(const DecodeEnvironment& environment, VideoSurface& target, bool isShort,
                            DecodeMessage& message);
/// The same for a target that the engine scales into. It can't for one whose fields are stacked.
Status WriteScaledTargetDescription(const DecodeEnvironment& environment, VideoSurface& target,
                                    DecodeMessage& message);

}  // namespace mmd
