#pragma once

#include <cstdint>
#include <optional>

#include "encode/newer/pictures/video_usability.h"

namespace mmd {

/// What the SPS and the PPS of an H.264 stream say.
struct H264ParameterSets {
    uint32_t profile = 77, constraints = 0, level = 41;  ///< profile_idc, constraint flags, level_idc
    uint32_t orderCountType = 0;  ///< pic_order_cnt_type: 0, or 2: the POC follows from frame_num
    uint32_t log2MaxOrderCountLsbMinus4 = 0;
    uint32_t frameNumberBits = 4;            ///< log2_max_frame_num_minus4 + 4
    uint32_t referenceFrames = 1;            ///< max_num_ref_frames
    bool allowsFrameNumberGaps = false;      ///< gaps_in_frame_num_value_allowed_flag
    uint32_t width = 0, height = 0;          ///< whole macroblocks
    uint32_t cropRight = 0, cropBottom = 0;  ///< in units of two samples
    bool framesOnly = true;                  ///< frame_mbs_only_flag
    bool usesCabac = false;                  ///< entropy_coding_mode_flag
    bool implicitWeights = false;            ///< weighted_bipred_idc is 2
    bool constrainedIntra = false;           ///< constrained_intra_pred_flag
    VideoUsability usability{};
};

/// What the slice headers of one picture say.
struct H264SliceHeader {
    enum class Field : uint8_t { None, Top, Bottom };

    bool isIdr = false, isReference = true, isIntra = false;
    Field field = Field::None;
    uint32_t frameNumber = 0;                     ///< frame_num
    uint32_t idrId = 0;                           ///< idr_pic_id
    uint32_t orderCount = 0;                      ///< the POC
    std::optional<uint32_t> longTermReference{};  ///< long-term index of the reference, if it has one
    /// Of another reference: how much its frame_num is below this picture's, minus 1. 0: the latest one.
    uint32_t shortTermReference = 0;
    /// A short-term reference that decoders drop: how much its frame_num is below this picture's, minus 1.
    std::optional<uint32_t> forgotten{};
    /// The long-term index under which decoders keep this picture, and how many such indices there are.
    std::optional<uint32_t> longTermIndex{};
    uint32_t longTermLimit = 0;
    uint32_t cabacInitIdc = 0;  ///< cabac_init_idc
    bool deblockingDisabled = false;
    int32_t alphaOffsetDiv2 = 0, betaOffsetDiv2 = 0;
};

NalUnit WriteH264SequenceSet(const H264ParameterSets& sets);
NalUnit WriteH264PictureSet(const H264ParameterSets& sets);
NalUnit WriteH264Delimiter(bool isIntra);
/// Writes a recovery point SEI message: players joining here have complete pictures `frames` later.
NalUnit WriteH264RecoveryPoint(uint32_t frames);
/// Writes a prefix NAL unit, which gives the temporal layer of the slice after it.
NalUnit WriteH264Prefix(bool isIdr, bool isReference, uint32_t temporalId);
/// Writes the template of a picture's slice headers. False if it is longer than engines accept.
bool WriteH264SliceHeader(const H264ParameterSets& sets, const H264SliceHeader& slice, SliceTemplate& out);

}  // namespace mmd
