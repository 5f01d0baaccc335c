#pragma once

#include "simulator/bitstream/hevc_syntax.h"
#include "simulator/player/surface_plan.h"

namespace sim {

/// The counterpart of H264Clip for HEVC. Pictures that refer to others which the stream lacks are left out
/// at its start and behind a cut.
class HevcClip {
public:
    struct Reference {
        size_t picture;  // index into Pictures()
        int32_t orderCount;
        bool longTerm, used;  // `used`: by this picture; the others are kept for later ones
    };

    struct Picture : PlannedPicture {
        hevc::SequenceSet sequence;
        hevc::PictureSet set;
        hevc::SliceHeader firstSlice;
        std::vector<ByteView> slices;  // whole units without start codes; they point into the stream
        bool idr = false, randomAccess = false, intra = true;
        int32_t orderCount = 0;
        std::vector<Reference> references;  // earlier pictures, later ones, long-term ones, by distance
    };

    /// The stream must outlive the clip. Throws std::runtime_error for what the class cannot read.
    explicit HevcClip(ByteView stream);

    /// In decoding order.
    const std::vector<Picture>& Pictures() const { return pictures_; }

private:
    void Take(ByteView unit, const hevc::ParameterSets& sets);
    bool Begin(ByteView payload, const hevc::ParameterSets& sets);
    bool ComesAgain(const Picture& picture, const hevc::UnitHeader& unit);
    int32_t CountOrder(const Picture& picture, const hevc::UnitHeader& unit);
    void FindReferences(Picture& picture);

    std::vector<Picture> pictures_;
    std::vector<PictureTimes> times_;
    std::vector<Reference> memory_;
    uint32_t period_ = 0;
    size_t periodStart_ = 0;     // its first picture
    int32_t start_ = INT32_MIN;  // pictures shown before this one belong to what was cut off
    int32_t anchor_ = 0;         // order count from which the next one's high bits follow
    bool isCut_ = true;          // nothing before the next picture counts
    bool isEntry_ = false;       // players can begin with the next picture, whatever it refers to
    bool skipsLeading_ = false, inPicture_ = false;
    bool isBehindSets_ = false;  // nothing but parameter sets since the last slice
};

}  // namespace sim
