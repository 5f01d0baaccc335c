#pragma once

#include <map>
#include <optional>

#include "simulator/bitstream/hevc_syntax.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decoder_program.h"

namespace sim {

/// Decodes the pictures of one HEVC stream. Parameter sets and the head of each slice are made anew from the
/// message, so that a wrong field spoils the picture; the slices' data stay as they are.
class HevcPicture {
public:
    /// `matrices` are the scaling lists, which only some streams have. Nothing for what the decoder cannot do
    /// and for pictures that need one it never had. The planes live until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream, ByteView matrices,
                                        Complaints& complaints);

private:
    struct Known {
        int32_t orderCount;
        bool longTerm;
    };

    /// The order count and the references of a message, as a slice header names them. Nothing when a picture
    /// is missing, which is no fault of the message.
    std::optional<hevc::SliceHeader> ReadReferences(ByteView record, Complaints& complaints);
    std::optional<PlanarPicture> Run(ByteList sets, const ByteList& slices);

    DecoderProgram program_;
    ByteList sets_;                      // as the decoder has them
    std::map<uint32_t, Known> decoded_;  // what each surface holds
    std::vector<DecodedImage> images_;
};

}  // namespace sim
