#pragma once

#include <map>

#include "simulator/bitstream/h264_syntax.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decode_target.h"

class ISVCDecoder;

namespace sim {

/// Decodes the pictures of one H.264 stream. The engine never sees the stream's parameter sets: they are made
/// anew from each message, so that a wrong field spoils the picture.
class H264Picture {
public:
    H264Picture() = default;
    ~H264Picture();
    H264Picture(const H264Picture&) = delete;
    H264Picture& operator=(const H264Picture&) = delete;

    /// `matrices` are the scaling lists once more, which only the newer engine gets. Nothing for what the
    /// decoder cannot do (fields, other samplings, further views) and for pictures that need one it never
    /// had. The planes live until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream, ByteView matrices,
                                        Complaints& complaints);

    /// The first slice's header; nothing when there is none or the message does not fit it.
    static std::optional<h264::SliceHeader> ReadSlice(const MessageView& message, ByteView bitstream);

private:
    struct Counts {
        uint32_t frameNum;
        std::array<int32_t, 2> order;
    };

    void CreateDecoder();
    void DestroyDecoder();
    /// False when a picture is missing, which is no fault of the message.
    bool CheckReferences(ByteView record, Complaints& complaints) const;
    void Remember(ByteView record, const h264::SliceHeader& slice);
    std::optional<PlanarPicture> Run(const h264::SequenceSet& sequence, h264::PictureSet set,
                                     const std::vector<ByteView>& slices);

    ISVCDecoder* decoder_ = nullptr;            // from the first picture that it can decode
    ByteList sequenceSet_;                      // the sets as the decoder has them
    std::map<uint32_t, ByteList> pictureSets_;  // by number
    std::map<uint32_t, Counts> decoded_;        // what each surface holds
    bool waiting_ = true;                       // for a picture that needs no other
};

}  // namespace sim
