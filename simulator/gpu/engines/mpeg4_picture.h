#pragma once

#include <optional>

#include "simulator/bitstream/mpeg4_syntax.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decoder_program.h"
#include "simulator/gpu/engines/last_references.h"

namespace sim {

/// Decodes the pictures of an MPEG-4 stream. They contain their own headers, but that of the video object
/// layer is written anew from each message, as real engines don't get it.
class Mpeg4Picture {
public:
    /// Returns nothing if the picture can't be decoded, or if a reference is missing. The planes are valid
    /// until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream,
                                        Complaints& complaints);

private:
    DecoderProgram program_;
    ByteList layer_;  // the layer's header that the decoder has
    LastReferences references_;
    std::vector<DecodedImage> images_;
};

}  // namespace sim
