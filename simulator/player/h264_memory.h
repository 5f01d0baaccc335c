#pragma once

#include "simulator/bitstream/h264_syntax.h"

namespace sim {

/// The reference pictures in the DPB of an H.264 stream, updated by sliding window and marking commands.
class H264Memory {
public:
    /// A reference frame, or one of its fields.
    struct Reference {
        size_t picture;  // index of the frame's first picture
        bool longTerm;
        uint32_t frameNum;  // or LongTermFrameIdx
        uint32_t fields;    // 1 top, 2 bottom
        std::array<int32_t, 2> orderCounts;
        uint32_t codedFrameNum;  // frame_num, also for long-term references
    };

    /// The picture that is added, as far as marking depends on it.
    struct Newcomer {
        size_t frame;  // index of the frame's first picture
        bool idr;
        uint32_t fields;
        std::array<int32_t, 2> orderCounts;
    };

    /// Oldest first.
    const std::vector<Reference>& References() const { return references_; }
    void Clear() { references_.clear(); }
    /// Adds a picture after all of its slices were read.
    void Take(const Newcomer& picture, const h264::SliceHeader& slice, const h264::SequenceSet& sequence);

private:
    void Apply(const h264::MarkingCommand& command, const Newcomer& picture, const h264::SliceHeader& slice,
               uint32_t maxFrameNum);

    std::vector<Reference> references_;
};

}  // namespace sim
