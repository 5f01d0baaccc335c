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
    /// `matrices` are the scaling lists, which only some streams have. Nothing for what the decoder cannot
    /// do. A picture that needs one which was damaged or never came is as far right as it can be. The planes
    /// live until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream, ByteView matrices,
                                        Complaints& complaints);

private:
    struct Known {
        int32_t orderCount;
        bool longTerm, isWhole;
    };

    /// Nothing before counts any more. Damage may leave traces in the decoder, and only IDR pictures let it
    /// have the same order counts again: then it begins anew.
    void Begin(bool isAnew);
    /// The order count and the references of a message, as a slice header names them. Nothing when they
    /// contradict each other.
    std::optional<hevc::SliceHeader> ReadReferences(ByteView record, Complaints& complaints);
    std::optional<PlanarPicture> Run(ByteList sets, const ByteList& slices);

    DecoderProgram program_;
    ByteList sets_;                      // as the decoder has them
    std::map<uint32_t, Known> decoded_;  // what each surface holds
    int32_t highestOrderCount_ = INT32_MIN;
    bool hadDamage_ = false;  // since the decoder began
    std::vector<DecodedImage> images_;
};

}  // namespace sim
