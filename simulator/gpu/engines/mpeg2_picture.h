#pragma once

#include <optional>

#include "simulator/bitstream/mpeg2_syntax.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decoder_program.h"
#include "simulator/gpu/engines/last_references.h"

namespace sim {

/// Decodes the frames and fields of an MPEG-2 stream, of which the engine gets slices only: the headers are
/// made anew from each message, so that a wrong field spoils the picture.
class Mpeg2Picture {
public:
    /// A field has the height of one. Nothing for what can't be decoded and while a reference is missing. The
    /// planes live until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream,
                                        Complaints& complaints);

private:
    bool Run(const mpeg2::Sequence& sequence, const mpeg2::Picture& picture, bool isSecondField,
             ByteView bitstream);

    DecoderProgram program_;
    LastReferences references_;
    /// Its surface, while the other field of the last picture is missing.
    std::optional<std::pair<uint32_t, mpeg2::Structure>> firstField_;
    std::vector<DecodedImage> images_;
};

}  // namespace sim
