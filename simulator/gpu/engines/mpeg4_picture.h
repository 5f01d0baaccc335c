#pragma once

#include <optional>

#include "simulator/bitstream/mpeg4_syntax.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decoder_program.h"
#include "simulator/gpu/engines/last_references.h"

namespace sim {

/// Decodes the pictures of an MPEG-4 stream. They come with their own headers, but without the layer's, which
/// is made anew from each message.
class Mpeg4Picture {
public:
    /// Nothing for what can't be decoded and while a reference is missing. The planes live until the next
    /// call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream,
                                        Complaints& complaints);

private:
    DecoderProgram program_;
    ByteList layer_;  // the header as the decoder has it
    LastReferences references_;
    std::vector<DecodedImage> images_;
};

}  // namespace sim
