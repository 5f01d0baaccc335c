#pragma once

#include "simulator/bitstream/h264_syntax.h"

namespace sim {

/// The pictures that an H.264 stream keeps for others to refer to, by its marking commands.
class H264Memory {
public:
    /// A frame, one of its fields or both.
    struct Reference {
        size_t picture;  // the frame's first one
        bool longTerm;
        uint32_t frameNum;  // or the index of a long-term picture
        uint32_t fields;    // 1 top, 2 bottom
        std::array<int32_t, 2> orderCounts;
        uint32_t codedFrameNum;  // also of a long-term picture
    };

    /// What the marking of a reference picture depends on.
    struct Newcomer {
        size_t frame;  // the frame's first picture, for a second field, too
        bool idr;
        uint32_t fields;
        std::array<int32_t, 2> orderCounts;
    };

    /// The oldest first.
    const std::vector<Reference>& References() const { return references_; }
    void Clear() { references_.clear(); }
    /// Runs when all slices of the picture were read.
    void Take(const Newcomer& picture, const h264::SliceHeader& slice, const h264::SequenceSet& sequence);

private:
    void Apply(const h264::MarkingCommand& command, const Newcomer& picture, const h264::SliceHeader& slice,
               uint32_t maxFrameNum);

    std::vector<Reference> references_;
};

}  // namespace sim
