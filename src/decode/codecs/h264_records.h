#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "mmd/h264_records.h"
#include "services/bytes.h"

namespace mmd {

/// Which other views a picture's view may refer to, in streams with several (MVC). Zeros in other streams.
struct H264ViewRecord {
    static constexpr size_t kMostReferences = 15;

    struct References {
        uint16_t count = 0;
        std::array<uint16_t, kMostReferences> views{};  ///< view_id
    };

    uint32_t viewCount = 0;
    uint32_t firstViewId = 0;                ///< view_id[0]
    std::array<uint16_t, 2> currentView{};   ///< the index of the picture's view; the engine expects it twice
    std::array<References, 4> references{};  ///< anchor_ref_l0 and _l1, non_anchor_ref_l0 and _l1
};
static_assert(sizeof(H264ViewRecord) == 140);

/// What the engine reads about an H.264 picture. Comments have the standard's names of syntax elements.
struct H264PictureRecord {
    static constexpr size_t kReferences = HostH264Parameters::kReferences;

    struct SequenceFlags {
        uint32_t direct8x8Inference : 1 = 0;
        uint32_t mbAdaptiveFrame : 1 = 0;  ///< MbaffFrameFlag
        uint32_t frameMbsOnly : 1 = 0;
        uint32_t deltaOrderAlwaysZero : 1 = 0;  ///< delta_pic_order_always_zero_flag
        uint32_t residualColorTransform : 1 = 0;
        uint32_t options : 2 = 0;     ///< `HostH264Parameters::Options::forPicture`
        uint32_t hasProfile : 1 = 0;  ///< the application has named profile and level
        uint32_t reserved : 24 = 0;
    };
    struct PictureFlags {
        uint32_t transform8x8 : 1 = 0;              ///< transform_8x8_mode_flag
        uint32_t redundantCountPresent : 1 = 0;     ///< redundant_pic_cnt_present_flag
        uint32_t constrainedIntra : 1 = 0;          ///< constrained_intra_pred_flag
        uint32_t deblockingControlPresent : 1 = 0;  ///< deblocking_filter_control_present_flag
        uint32_t weightedBipredIdc : 2 = 0;
        uint32_t weightedPrediction : 1 = 0;  ///< weighted_pred_flag
        uint32_t orderPresent : 1 = 0;        ///< pic_order_present_flag
        uint32_t entropyCoding : 1 = 0;       ///< entropy_coding_mode_flag: 1 for CABAC
        uint32_t reserved : 23 = 0;
    };
    /// The number by which slices refer to a reference.
    struct ReferenceNumber {
        uint32_t frameNum : 16 = 0;  ///< frame_num, or the index of a long-term reference
        uint32_t reserved : 15 = 0;
        uint32_t isLongTerm : 1 = 0;
    };

    uint32_t profile = 0;  ///< the engine's code for the profile that the application names; else 0
    uint32_t level = 0;    ///< ten times the number, as level_idc
    SequenceFlags sequenceFlags{};
    PictureFlags pictureFlags{};
    uint8_t chromaFormat = 0;
    uint8_t bitDepthLumaMinus8 = 0;
    uint8_t bitDepthChromaMinus8 = 0;
    uint8_t log2MaxFrameNumMinus4 = 0;
    uint8_t orderCountType = 0;              ///< pic_order_cnt_type
    uint8_t log2MaxOrderCountLsbMinus4 = 0;  ///< log2_max_pic_order_cnt_lsb_minus4
    uint8_t referenceFrames = 0;             ///< num_ref_frames
    uint8_t reserved23 = 0;
    int8_t initQpMinus26 = 0;
    int8_t initQsMinus26 = 0;
    std::array<int8_t, 2> chromaQpOffsets{};  ///< chroma_qp_index_offset, second_chroma_qp_index_offset
    uint8_t sliceGroupsMinus1 = 0;            ///< num_slice_groups_minus1
    uint8_t sliceGroupMapType = 0;
    std::array<uint8_t, 2> activeReferencesMinus1{};  ///< num_ref_idx_l0_active_minus1, and of list 1
    uint16_t sliceGroupChangeRateMinus1 = 0;
    uint16_t reserved34 = 0;
    HostH264Matrices scalingLists{};  ///< in raster order, not in that of the scan
    uint32_t frameNum = 0;
    std::array<ReferenceNumber, kReferences> referenceNumbers{};
    std::array<int32_t, 2> orderCounts{};  ///< POC of the top and the bottom field
    std::array<std::array<int32_t, 2>, kReferences> referenceOrderCounts{};
    uint32_t picture = 0;         ///< the target, by the index that the application gave it
    uint32_t referenceCount = 0;  ///< of those in `references` that aren't empty
    std::array<HostPicture, kReferences> references{};
    std::array<uint32_t, 122> reserved488{};
    H264ViewRecord views{};
    uint16_t nonExistingFrames = 0;  ///< a bit for each reference that only fills a gap in frame_num
    uint16_t reserved1118 = 0;
    uint32_t usedForReference = 0;  ///< two bits for each reference: its top and its bottom field
};
static_assert(sizeof(H264PictureRecord) == 1124 && offsetof(H264PictureRecord, scalingLists) == 36 &&
              offsetof(H264PictureRecord, frameNum) == 260 && offsetof(H264PictureRecord, picture) == 464 &&
              offsetof(H264PictureRecord, views) == 976);

/// Fills the record from the application's parameters. Leaves level, scaling lists and views as they are.
void FillPictureRecord(const HostH264Parameters& host, H264PictureRecord& record);

/// Brings scaling lists from the order of the zig-zag scan into raster order. `isZigZag` says that they are
/// in zig-zag order; if it isn't set, the application may not have said so, and lists that never fall are
/// sorted, too: factors usually rise along the scan, but fall where a new row begins.
HostH264Matrices SortScalingLists(const HostH264Matrices& host, bool isZigZag);

/// Returns nothing if the current view is not one of the stream's.
std::optional<H264ViewRecord> DescribeViews(const HostH264Views& host);

/// The size of a frame, in pixels.
struct H264FrameSize {
    uint32_t width = 0;
    uint32_t height = 0;

    uint64_t CountMacroblocks() const { return DivideUp(width, 16) * DivideUp(height, 16); }

    bool operator==(const H264FrameSize&) const = default;
};
/// Returns the size of the frame that a picture is, or that it is a field of. Applications should give the
/// frame's height, but some give a field's. In streams that may have fields, this function guesses which is
/// meant: by `current`, the stream's size so far, and by `mostRows`, the rows that the target has memory for.
H264FrameSize GetFrameSize(const HostH264Parameters& host, const H264FrameSize& current, uint64_t mostRows);

}  // namespace mmd
