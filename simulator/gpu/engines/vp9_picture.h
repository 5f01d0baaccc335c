#pragma once

#include <array>
#include <optional>

#include "simulator/bitstream/vp9_syntax.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decoder_program.h"

namespace sim {

/// Decodes the pictures of one VP9 stream. The header of each frame is made anew from the message, so that a
/// wrong field spoils the picture; the rest of the frame stays as it is.
class Vp9Picture {
public:
    /// `segments` is the buffer that holds the segments' features. Nothing for pictures that the decoder
    /// can't make out and for those that need one it never had. One that needs a damaged picture is as far
    /// right as it can be. The planes live until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream, ByteView segments,
                                        Complaints& complaints);

private:
    static constexpr uint32_t kNoSurface = 0x7F;

    /// Of the stream and the decoder alike.
    struct Slot {
        uint32_t surface = kNoSurface;
        bool isWhole = false;
    };
    struct References {
        bool areThere = true, areWhole = true;
    };

    References FindReferences(ByteView record, const vp9::FrameHeader& coded, vp9::FrameHeader& header) const;
    bool FindFilterDeltas(ByteView record, vp9::FrameHeader& header) const;

    DecoderProgram program_;
    std::array<Slot, 8> slots_;
    std::vector<DecodedImage> images_;
};

}  // namespace sim
