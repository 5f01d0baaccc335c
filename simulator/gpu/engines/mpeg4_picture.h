#pragma once

#include <optional>

#include "simulator/bitstream/mpeg4_syntax.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/mpeg_program.h"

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
    /// Whether the message names the pictures that the decoder would take.
    bool HasReferences(ByteView record, mpeg4::PictureType type) const;

    MpegProgram program_;
    // The surfaces of the last pictures that others may refer to; nothing before there are any.
    std::optional<uint32_t> older_, newer_;
    std::vector<MpegImage> images_;
};

}  // namespace sim
