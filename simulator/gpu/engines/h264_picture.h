#pragma once

#include <map>
#include <optional>

#include "simulator/bitstream/h264_syntax.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decoder_program.h"
#include "simulator/gpu/engines/h264_references.h"

namespace sim {

/// Decodes the frames and fields of one H.264 stream. The engine never sees the stream's parameter sets: they
/// are made anew from each message, so that a wrong field spoils the picture.
class H264Picture {
public:
    /// `matrices` are the scaling lists once more, which only the newer engine gets. A field has the height
    /// of one. Nothing for what can't be decoded, further views included. A picture that needs one which was
    /// damaged or never came is as far right as it can be. The planes live until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream, ByteView matrices,
                                        Complaints& complaints);

    /// The first slice's header; nothing when there is none or the message does not fit it.
    static std::optional<h264::SliceHeader> ReadSlice(const MessageView& message, ByteView bitstream);

private:
    static constexpr uint8_t kTopField = 1, kBottomField = 2, kBothFields = 3;

    struct Known {
        uint32_t frameNum = 0;
        std::array<int32_t, 2> order{};
        uint8_t fields = 0;
        bool isWhole = true;
    };

    void Begin();
    void CheckReferences(ByteView record, Complaints& complaints) const;
    /// Whether all that the slices may refer to was decoded without damage.
    bool HasWholeReferences(ByteView record, const std::vector<h264::SliceHeader>& slices,
                            const h264::SequenceSet& sequence) const;
    void Remember(ByteView record, const h264::SliceHeader& slice, uint8_t fields, bool isWhole);
    bool Run(const h264::SequenceSet& sequence, const h264::PictureSet& set, ByteView record,
             const std::vector<ByteView>& slices, bool isSecondField);

    DecoderProgram program_;
    ByteList sequenceSet_;                      // the sets as the decoder has them
    std::map<uint32_t, ByteList> pictureSets_;  // by number
    std::map<uint32_t, Known> decoded_;         // what each surface holds
    bool hadDamage_ = false;                    // since the decoder began
    bool adaptsFrames_ = false;                 // each pair of their macroblocks chooses fields or frames
    /// Surface and parity, while the other field of the last picture is missing.
    std::optional<std::pair<uint32_t, uint8_t>> firstField_;
    std::vector<DecodedImage> images_;
};

}  // namespace sim
