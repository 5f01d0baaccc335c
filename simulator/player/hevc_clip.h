#pragma once

#include "simulator/bitstream/hevc_syntax.h"
#include "simulator/player/surface_plan.h"

namespace sim {

/// Reads an HEVC stream as a player does before it passes pictures to a decoder: parses headers, derives
/// picture order counts, and tracks references. At the stream's start and after a cut, pictures without their
/// references are left out.
class HevcClip {
public:
    struct Reference {
        size_t picture;  // index in `Pictures`
        int32_t orderCount;
        bool longTerm, used;  // `used`: by this picture; others are kept for later ones
    };

    struct Picture : PlannedPicture {
        hevc::SequenceSet sequence;
        hevc::PictureSet set;
        hevc::SliceHeader firstSlice;
        std::vector<ByteView> slices;  // NAL units without start codes, inside the stream
        bool idr = false, randomAccess = false, intra = true;
        int32_t orderCount = 0;
        std::vector<Reference> references;  // earlier, later, then long-term pictures, each by distance
    };

    /// The stream must outlive the clip. Throws std::runtime_error if no picture can be read.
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
    size_t periodStart_ = 0;     // first picture since the order counts restarted
    int32_t start_ = INT32_MIN;  // pictures with lower order counts belong before the stream's start
    int32_t anchor_ = 0;         // order count from which the upper bits of the next one are derived
    bool isCut_ = true;          // the next picture can't use earlier ones
    bool isEntry_ = false;       // a recovery point precedes the next picture
    bool skipsLeading_ = false, inPicture_ = false;
    bool isBehindSets_ = false;  // only parameter sets since the last slice
};

}  // namespace sim
