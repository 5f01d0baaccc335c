#pragma once

#include <map>
#include <optional>

#include "simulator/bitstream/hevc_syntax.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decoder_program.h"

namespace sim {

/// Decodes the pictures of an HEVC stream. Real engines get the values of the parameter sets and references
/// in each message. So parameter sets and the start of each slice header are written anew from the message
/// here, and a wrong field corrupts the picture, as on a real GPU. The data of the slices stay unchanged.
class HevcPicture {
public:
    /// Returns nothing if the picture can't be decoded. If a reference is damaged or missing, the picture is
    /// as complete as possible. `matrices` are the scaling lists; empty if the stream has none. The planes
    /// are valid until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream, ByteView matrices,
                                        Complaints& complaints);

private:
    struct Known {
        int32_t orderCount;
        bool longTerm, isWhole;
    };

    /// Forgets all references. `isAnew`: also restarts the decoder, which is necessary after damage or a
    /// missing reference, and where order counts repeat without an IDR picture.
    void Begin(bool isAnew);
    /// Returns the order count and references of a message as a slice header contains them; nothing if they
    /// are contradictory.
    std::optional<hevc::SliceHeader> ReadReferences(ByteView record, Complaints& complaints);
    std::optional<PlanarPicture> Run(ByteList sets, const ByteList& slices);

    DecoderProgram program_;
    ByteList sets_;                      // parameter sets that the decoder has
    std::map<uint32_t, Known> decoded_;  // by surface
    int32_t highestOrderCount_ = INT32_MIN;
    bool hadDamage_ = false;  // or lacked a reference, since the decoder was started
    std::vector<DecodedImage> images_;
};

}  // namespace sim
