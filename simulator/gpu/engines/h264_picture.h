#pragma once

#include <map>
#include <optional>

#include "simulator/bitstream/h264_syntax.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decoder_program.h"
#include "simulator/gpu/engines/h264_references.h"

namespace sim {

/// Decodes the frames and fields of an H.264 stream. Real engines never get the parameter sets, but their
/// values in each message. So the sets are written anew from the message here, and a wrong field corrupts the
/// picture, as on a real GPU.
class H264Picture {
public:
    /// Returns nothing if the picture can't be decoded, such as another view of a stereoscopic stream. If a
    /// reference is damaged or missing, the picture is as complete as possible. `matrices` are the scaling
    /// lists, which newer engines get in a buffer, too. A field has the height of one. The planes are valid
    /// until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream, ByteView matrices,
                                        Complaints& complaints);

    /// Returns the header of the first slice; nothing if there is none, or if it contradicts the message.
    static std::optional<h264::SliceHeader> ReadSlice(const MessageView& message, ByteView bitstream);

private:
    static constexpr uint8_t kTopField = 1, kBottomField = 2, kBothFields = 3;

    /// A reference picture in a surface: which fields are decoded, and whether they are undamaged.
    struct Known {
        uint32_t frameNum = 0;
        std::array<int32_t, 2> order{};
        uint8_t fields = 0;
        bool isWhole = true;
    };

    void Begin();
    void CheckReferences(ByteView record, Complaints& complaints) const;
    /// Whether all pictures that the slices may refer to were decoded without damage.
    bool HasWholeReferences(ByteView record, const std::vector<h264::SliceHeader>& slices,
                            const h264::SequenceSet& sequence) const;
    void Remember(ByteView record, const h264::SliceHeader& slice, uint8_t fields, bool isWhole);
    bool Run(const h264::SequenceSet& sequence, const h264::PictureSet& set, ByteView record,
             const std::vector<ByteView>& slices, bool isSecondField);

    DecoderProgram program_;
    ByteList sequenceSet_;                      // parameter sets that the decoder has
    std::map<uint32_t, ByteList> pictureSets_;  // by id
    std::map<uint32_t, Known> decoded_;         // by surface
    bool hadDamage_ = false;                    // since the decoder was started
    bool adaptsFrames_ = false;                 // mb_adaptive_frame_field_flag
    /// Surface and parity of the last picture, if that is a field whose second field is missing.
    std::optional<std::pair<uint32_t, uint8_t>> firstField_;
    std::vector<DecodedImage> images_;
};

}  // namespace sim
