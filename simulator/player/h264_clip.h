#pragma once

#include <climits>

#include "simulator/player/h264_memory.h"
#include "simulator/player/surface_plan.h"

namespace sim {

/// Reads an H.264 stream as a player does before it passes pictures to a decoder: parses headers, derives
/// picture order counts, and tracks references. The two fields of a frame are separate pictures with the same
/// surface. Pictures that are damaged, or that refer to something before the stream's start, are left out.
class H264Clip {
public:
    using Reference = H264Memory::Reference;

    struct Picture : PlannedPicture {
        h264::SequenceSet sequence;
        h264::PictureSet set;
        h264::SliceHeader firstSlice;
        std::vector<ByteView> slices;  // NAL units without start codes, inside the stream
        bool idr = false, reference = false, intra = true;
        bool isSecondField = false;
        std::array<int32_t, 2> orderCount{};  // of the top and the bottom field
        std::vector<Reference> references;    // all references in the DPB, used or not
    };

    /// The stream must outlive the clip. Throws std::runtime_error if no picture can be read.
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
    std::vector<size_t> frameOf_;      // index in `times_` for each picture
    H264Memory memory_;
    uint32_t period_ = 0;
    size_t periodStart_ = 0;                // first picture since the last IDR picture
    int32_t orderHigh_ = 0, orderLow_ = 0;  // prevPicOrderCntMsb and prevPicOrderCntLsb
    uint32_t frameNumOffset_ = 0, lastFrameNum_ = 0;
    std::optional<Picture> last_;  // last picture of the stream, which may have been left out
    bool isLeftOut_ = false;
    bool isEntry_ = false;       // a recovery point precedes the next picture
    bool isBehindSets_ = false;  // only parameter sets since the last slice
    int32_t start_ = INT32_MIN;  // pictures with lower order counts belong before the stream's start
};

}  // namespace sim
