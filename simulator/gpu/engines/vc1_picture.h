#pragma once

#include <optional>

#include "simulator/bitstream/vc1_syntax.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decoder_program.h"
#include "simulator/gpu/engines/last_references.h"

namespace sim {

/// Decodes the pictures of a VC-1 stream. They contain their own headers, but those of the stream are written
/// anew from each message, as real engines don't get them.
class Vc1Picture {
public:
    /// Returns a whole frame, as fields can only be decoded together: the first field returns nothing. Also
    /// returns nothing if the picture can't be decoded, or if a reference is missing. The planes are valid
    /// until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream,
                                        Complaints& complaints);

private:
    /// A frame, or a first field that waits for the second one.
    struct Picture {
        uint32_t surface;
        bool isBetween, hasReferences = false, areWhole;  // isBetween: a B picture
        ByteList data;
    };

    /// Checks the references of a message, before anything else is decoded.
    Picture Begin(ByteView record, ByteView data);
    std::optional<PlanarPicture> Finish(const vc1::Sequence& sequence, const Picture& picture,
                                        Complaints& complaints);
    std::optional<PlanarPicture> Run(const vc1::Sequence& sequence, ByteView picture);

    DecoderProgram program_;
    ByteList header_;  // the stream's headers that the decoder has
    LastReferences references_;
    std::optional<Picture> firstField_;
    std::vector<DecodedImage> images_;
};

}  // namespace sim
