#pragma once

#include "decode/decode_environment.h"
#include "services/status.h"

namespace mmd {

class DecodeMessage;
class VideoSurface;

/// Writes into the message where the planes of a decode target lie and how they are tiled. If a setting wants
/// another layout, the target gets that first. `isShort` leaves out one value about tiled targets, for
/// engines with `DecodeFeature::ShortTargetDescription` and some codecs.
void WriteTargetDescription(const DecodeEnvironment& environment, VideoSurface& target, bool isShort,
                            DecodeMessage& message);
/// The same for a target that the engine scales into. Fails for `NV12Stacked`, where it can't.
Status WriteScaledTargetDescription(const DecodeEnvironment& environment, VideoSurface& target,
                                    DecodeMessage& message);

}  // namespace mmd
