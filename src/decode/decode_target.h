#pragma once

#include "decode/decode_environment.h"
#include "services/status.h"

namespace mmd {

class DecodeMessage;
class VideoSurface;

/// Writes into the message where the planes of a decode target lie and how they are tiled. If a setting wants
/// another layout, the target gets that first. With `omitsOneValue`, the message leaves out one value about
/// `NV12Tiled` targets: the pitch of chroma in `kEngineTiling`, else `DecodeMessage::Field::TileInfo`.
/// Engines with `DecodeFeature::ShortTargetDescription` expect that with some codecs.
void WriteTargetDescription(const DecodeEnvironment& environment, VideoSurface& target, bool omitsOneValue,
                            DecodeMessage& message);
/// The same for a target that the engine scales into. Fails for `NV12Stacked`, as the engine can't do that.
Status WriteScaledTargetDescription(const DecodeEnvironment& environment, VideoSurface& target,
                                    DecodeMessage& message);

}  // namespace mmd
