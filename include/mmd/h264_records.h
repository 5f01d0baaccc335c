#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"
#include "mmd/picture_records.h"

// Buffers in which applications describe H.264 pictures to a decoder, and the status report on them. Comments
// name the syntax elements of the standard that fields hold.

namespace mmd {

/// Picture parameters: the contents of a `HostDecodeBuffer::Parameters` buffer.
struct HostH264Parameters {
    static constexpr size_t kReferences = 16;  ///< most reference pictures

    struct Flags {
        uint16_t fieldPicture : 1 = 0;            ///< field_pic_flag
        uint16_t mbAdaptiveFields : 1 = 0;        ///< MbaffFrameFlag
        uint16_t residualColorTransform : 1 = 0;  ///< separate_colour_plane_flag
        uint16_t spForSwitch : 1 = 0;             ///< sp_for_switch_flag
        uint16_t chromaFormat : 2 = 0;            ///< chroma_format_idc
        uint16_t isReference : 1 = 0;             ///< nal_ref_idc isn't 0
        uint16_t constrainedIntra : 1 = 0;        ///< constrained_intra_pred_flag
        uint16_t weightedPrediction : 1 = 0;      ///< weighted_pred_flag
        uint16_t weightedBipredIdc : 2 = 0;       ///< weighted_bipred_idc
        uint16_t mbsConsecutive : 1 = 0;          ///< 1: no slice groups
        uint16_t frameMbsOnly : 1 = 0;            ///< frame_mbs_only_flag
        uint16_t transform8x8 : 1 = 0;            ///< transform_8x8_mode_flag
        uint16_t minLumaBipredSize8x8 : 1 = 0;    ///< 1: the level forbids bipredicted blocks below 8 x 8
        uint16_t isIntra : 1 = 0;                 ///< 1: all slices are intra slices
    };

    /// Profile and level that the engine is to assume, from applications that know this library.
    struct Profile {
        uint8_t level : 6 = 0;
        uint8_t index : 2 = 0;
    };
    /// Further choices of such applications; 0 from all others.
    struct Options {
        uint8_t forPicture : 2 = 0;  ///< goes to the engine with the picture
        uint8_t forEngine : 1 = 0;   ///< meant for the engine, but has no effect
        uint8_t reserved : 4 = 0;
        uint8_t hasProfile : 1 = 0;  ///< 1: this and `Profile` are valid
    };

    uint16_t widthInMbsMinus1 = 0;   ///< pic_width_in_mbs_minus1
    uint16_t heightInMbsMinus1 = 0;  ///< of the frame, in macroblocks; some applications give a field's
    HostPicture picture{};           ///< the target
    uint8_t referenceFrames = 0;     ///< num_ref_frames
    Flags flags{};
    uint8_t bitDepthLumaMinus8 = 0;    ///< bit_depth_luma_minus8
    uint8_t bitDepthChromaMinus8 = 0;  ///< bit_depth_chroma_minus8
    /// Not 0 in the lowest four bits: scaling lists are in zig-zag order. Else they are row by row, but those
    /// whose factors never fall are taken for zig-zag, too.
    uint16_t zigZagLists = 0;
    uint32_t feedbackNumber = 0;  ///< identifies the picture in status reports
    /// The decoded picture buffer; unused entries are `HostPicture{}`.
    std::array<HostPicture, kReferences> references{};
    std::array<int32_t, 2> orderCounts{};  ///< TopFieldOrderCnt and BottomFieldOrderCnt
    /// The same for each reference.
    std::array<std::array<int32_t, 2>, kReferences> referenceOrderCounts{};
    int8_t initQsMinus26 = 0;         ///< pic_init_qs_minus26
    int8_t chromaQpOffset = 0;        ///< chroma_qp_index_offset
    int8_t secondChromaQpOffset = 0;  ///< second_chroma_qp_index_offset
    uint8_t isComplete = 0;           ///< 1: the fields from here on are valid
    int8_t initQpMinus26 = 0;         ///< pic_init_qp_minus26
    /// num_ref_idx_l0_default_active_minus1 and that of list 1.
    std::array<uint8_t, 2> activeReferencesMinus1{};
    Profile profile{};
    /// FrameNum of each reference; LongTermFrameIdx of long-term ones.
    std::array<uint16_t, kReferences> frameNums{};
    /// Two bits for each reference: its top field and its bottom field may be referred to.
    uint32_t usedForReference = 0;
    uint16_t nonExistingFrames = 0;          ///< a bit for each reference that is missing in the stream
    uint16_t frameNum = 0;                   ///< frame_num
    uint8_t log2MaxFrameNumMinus4 = 0;       ///< log2_max_frame_num_minus4
    uint8_t orderCountType = 0;              ///< pic_order_cnt_type
    uint8_t log2MaxOrderCountLsbMinus4 = 0;  ///< log2_max_pic_order_cnt_lsb_minus4
    uint8_t deltaOrderAlwaysZero = 0;        ///< delta_pic_order_always_zero_flag
    uint8_t direct8x8Inference = 0;          ///< direct_8x8_inference_flag
    uint8_t entropyCoding = 0;               ///< entropy_coding_mode_flag
    uint8_t orderPresent = 0;                ///< pic_order_present_flag
    uint8_t sliceGroupsMinus1 = 0;           ///< num_slice_groups_minus1
    uint8_t sliceGroupMapType = 0;           ///< slice_group_map_type
    uint8_t deblockingControlPresent = 0;    ///< deblocking_filter_control_present_flag
    uint8_t redundantCountPresent = 0;       ///< redundant_pic_cnt_present_flag
    Options options{};
    uint16_t sliceGroupChangeRateMinus1 = 0;  ///< slice_group_change_rate_minus1
    /// Slice groups of the macroblocks; `HostH264Views` in streams of several views.
    std::array<uint8_t, 810> sliceGroupMap{};
};
static_assert(sizeof(HostH264Parameters) == 1040 && offsetof(HostH264Parameters, feedbackNumber) == 12 &&
              offsetof(HostH264Parameters, initQsMinus26) == 168 &&
              offsetof(HostH264Parameters, usedForReference) == 208 &&
              offsetof(HostH264Parameters, options) == 227 &&
              offsetof(HostH264Parameters, sliceGroupMap) == 230);

/// What streams of several views (MVC) have in picture parameters from `sliceGroupMap` on.
struct HostH264Views {
    static constexpr size_t kMostViews = 16;

    /// For each view, the views that it may refer to. `counts` says how many of them are valid.
    struct References {
        std::array<uint8_t, kMostViews> counts{};
        std::array<std::array<Packed<uint16_t>, kMostViews>, kMostViews> views{};
    };

    uint8_t viewsMinus1 = 0;                             ///< num_views_minus1
    std::array<Packed<uint16_t>, kMostViews> viewIds{};  ///< view_id of each view
    /// Reference lists 0 and 1 of anchor pictures, then of all others.
    std::array<References, 4> references{};
    Packed<uint16_t> currentView{};                       ///< index of the picture's view in `viewIds`
    uint8_t isAnchor = 0;                                 ///< anchor_pic_flag
    uint8_t interView = 0;                                ///< inter_view_flag
    std::array<Packed<uint16_t>, kMostViews> viewList{};  ///< view_id of each reference picture
};
static_assert(sizeof(HostH264Views) == 2411 - offsetof(HostH264Parameters, sliceGroupMap) &&
              offsetof(HostH264Views, currentView) == 2375 - offsetof(HostH264Parameters, sliceGroupMap));

/// Inverse-quantisation matrices: the contents of a `HostDecodeBuffer::Matrices` buffer.
struct HostH264Matrices {
    std::array<std::array<uint8_t, 16>, 6> lists4x4{};  ///< intra Y, Cb and Cr, then inter Y, Cb and Cr
    std::array<std::array<uint8_t, 64>, 2> lists8x8{};  ///< intra Y, inter Y
};
static_assert(sizeof(HostH264Matrices) == 224);

/// What a status report says about a picture.
struct HostH264Status {
    static constexpr uint8_t kPictureDecoding = 1;

    uint32_t feedbackNumber = 0;  ///< that of its parameters
    HostPicture picture{};
    uint8_t fieldPicture = 0;             ///< 1: the picture is a field
    uint8_t function = kPictureDecoding;  ///< always `kPictureDecoding`
    uint8_t buffer = kAllBuffers;
    uint8_t status = 0;  ///< 0: no error
    uint8_t reserved = 0;
    uint16_t affectedMacroblocks = 0;  ///< macroblocks with errors
};
static_assert(sizeof(HostH264Status) == 12);

}  // namespace mmd
