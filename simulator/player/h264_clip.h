#pragma once

#include <climits>

#include "simulator/player/h264_memory.h"
#include "simulator/player/surface_plan.h"

namespace sim {

/// An H.264 stream read the way a player reads it before it hands pictures to a decoder: headers parsed,
/// order counts derived, references tracked. The fields of a frame that are coded apart are pictures of their
/// own with one place. What is damaged or refers to something that was cut off is left out.
class H264Clip {
public:
    using Reference = H264Memory::Reference;

    struct Picture : PlannedPicture {
        h264::SequenceSet sequence;
        h264::PictureSet set;
        h264::SliceHeader firstSlice;
        std::vector<ByteView> slices;  // whole units without start codes; they point into the stream
        bool idr = false, reference = false, intra = true;
        bool isSecondField = false;
        std::array<int32_t, 2> orderCount{};  // of the top and the bottom field
        std::vector<Reference> references;    // all that are still in memory, needed or not
    };

    /// The stream must outlive the clip. Throws std::runtime_error for what the class cannot read.
    explicit H264Clip(ByteView stream);

    /// In decoding order.
    const std::vector<Picture>& Pictures() const { return pictures_; }

private:
    void Take(ByteView unit, const h264::ParameterSets& sets);
    bool Begin(Picture picture);
    bool CanStartWith(const Picture& picture, bool isEntry);
    void CountOrder(Picture& picture);
    void Mark();

    std::vector<Picture> pictures_;
    std::vector<PictureTimes> times_;  // of frames
    std::vector<size_t> frameOf_;      // for each picture
    H264Memory memory_;
    uint32_t period_ = 0;
    size_t periodStart_ = 0;                // its first picture
    int32_t orderHigh_ = 0, orderLow_ = 0;  // of the last reference picture
    uint32_t frameNumOffset_ = 0, lastFrameNum_ = 0;
    std::optional<Picture> last_;  // of the stream, which may be left out
    bool isLeftOut_ = false;
    bool isEntry_ = false;       // players can begin with the next picture, whatever it refers to
    bool isBehindSets_ = false;  // nothing but parameter sets since the last slice
    int32_t start_ = INT32_MIN;  // pictures shown before this one belong to what was cut off
};

}  // namespace sim
