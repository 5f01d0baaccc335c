#pragma once

#include <optional>

#include "simulator/bitstream/mpeg2_syntax.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decoder_program.h"
#include "simulator/gpu/engines/last_references.h"

namespace sim {

/// Decodes the frames and fields of an MPEG-2 stream. Real engines only get slices, and the headers as fields
/// of a message. So headers are written anew from the message here, and a wrong field corrupts the picture,
/// as on a real GPU.
class Mpeg2Picture {
public:
    /// Returns nothing if the picture can't be decoded, or if a reference is missing. A field has the height
    /// of one. The planes are valid until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream,
                                        Complaints& complaints);

private:
    bool Run(const mpeg2::Sequence& sequence, const mpeg2::Picture& picture, bool isSecondField,
             ByteView bitstream);

    DecoderProgram program_;
    LastReferences references_;
    /// Surface and parity of the last picture, if that is a field whose second field is missing.
    std::optional<std::pair<uint32_t, mpeg2::Structure>> firstField_;
    std::vector<DecodedImage> images_;
};

}  // namespace sim
