#pragma once

#include <array>
#include <optional>

#include "simulator/bitstream/vp9_syntax.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decoder_program.h"

namespace sim {

/// Decodes the pictures of a VP9 stream. Real engines get the values of the uncompressed header in each
/// message. So that header is written anew from the message here, and a wrong field corrupts the picture, as
/// on a real GPU. The rest of the frame stays unchanged.
class Vp9Picture {
public:
    /// Returns nothing if the picture can't be decoded, or if it needs a reference that was never decoded. If
    /// a reference is damaged, the picture is as complete as possible. `segments` is the buffer with the
    /// segments' features. The planes are valid until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream, ByteView segments,
                                        Complaints& complaints);

private:
    static constexpr uint32_t kNoSurface = 0x7F;

    /// A reference slot, which is the same in the stream and in the decoder.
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
