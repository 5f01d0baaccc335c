#pragma once

#include "simulator/bitstream/h264_syntax.h"
#include "simulator/player/surface_plan.h"

namespace sim {

/// An H.264 stream read the way a player reads it before it hands pictures to a decoder: headers parsed,
/// order counts derived, references tracked. Frames only; both fields of an interlaced frame may share its
/// slices.
class H264Clip {
public:
    struct Reference {
        size_t picture;  // index into Pictures()
        bool longTerm;
        uint32_t frameNum;  // or the index of a long-term picture
    };

    struct Picture : PlannedPicture {
        h264::SequenceSet sequence;
        h264::PictureSet set;
        h264::SliceHeader firstSlice;
        std::vector<ByteView> slices;  // whole units without start codes; they point into the stream
        bool idr = false, reference = false, intra = true;
        std::array<int32_t, 2> orderCount{};  // of the top and the bottom field
        std::vector<Reference> references;    // all that are still in memory, needed or not
    };

    /// The stream must outlive the clip. Throws std::runtime_error for what the class cannot read.
    explicit H264Clip(ByteView stream);

    /// In decoding order.
    const std::vector<Picture>& Pictures() const { return pictures_; }

private:
    void Begin(ByteView unit, const h264::ParameterSets& sets);
    void CountOrder(Picture& picture, h264::UnitHeader unit);
    void Mark(const Picture& picture);
    void Apply(const h264::MarkingCommand& command, const Picture& picture);

    std::vector<Picture> pictures_;
    std::vector<PictureTimes> times_;
    std::vector<Reference> memory_;  // reference pictures, the oldest first
    uint32_t period_ = 0;
    int32_t orderHigh_ = 0, orderLow_ = 0;  // of the last reference picture
    uint32_t frameNumOffset_ = 0, lastFrameNum_ = 0;
};

}  // namespace sim
