#pragma once

#include <optional>

#include "simulator/bitstream/vc1_syntax.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decoder_program.h"
#include "simulator/gpu/engines/last_references.h"

namespace sim {

/// Decodes the pictures of a VC-1 stream. They come with their own headers; those of the stream are made anew
/// from each message.
class Vc1Picture {
public:
    /// Always a whole frame: fields can only be decoded together, so the first one waits for the second.
    /// Nothing for what can't be decoded and while a reference is missing. The planes live until the next
    /// call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream,
                                        Complaints& complaints);

private:
    /// A frame, or the first field of one that waits for the second.
    struct Picture {
        uint32_t surface;
        bool isBetween, hasReferences = false, areWhole;
        ByteList data;
    };

    /// What a message says of its references is checked before anything else is decoded.
    Picture Begin(ByteView record, ByteView data);
    std::optional<PlanarPicture> Finish(const vc1::Sequence& sequence, const Picture& picture,
                                        Complaints& complaints);
    std::optional<PlanarPicture> Run(const vc1::Sequence& sequence, ByteView picture);

    DecoderProgram program_;
    ByteList header_;  // the stream's, as the decoder has it
    LastReferences references_;
    std::optional<Picture> firstField_;
    std::vector<DecodedImage> images_;
};

}  // namespace sim
