#include "encode/newer/pictures/h264_headers.h"

#include <algorithm>
#include <array>

#include "encode/framework/h264_levels.h"

namespace mmd {
namespace {

/// The header of a NAL unit, one byte (prefixes have more): nal_ref_idc in bits 5 and 6, then nal_unit_type.
constexpr uint32_t kH264HeaderBytes = 1;
struct FirstByte {
    enum : uint32_t { Information = 6, Delimiter = 9, Prefix = 14, SequenceSet = 0x67, PictureSet = 0x68 };
    enum : uint32_t { Slice = 0x01, ReferenceSlice = 0x41, IdrSlice = 0x65 };
};

/// The constraint flags that the application has chosen, without those that aren't true of the stream.
uint32_t ConstraintsOf(const H264ParameterSets& sets) {
    enum Constraint : uint32_t {
        kBaseline = 0x80,    ///< constraint_set0_flag: decoders of the Baseline profile can decode it
        kMain = 0x40,        ///< constraint_set1_flag
        kExtended = 0x20,    ///< constraint_set2_flag
        kLevel1b = 0x10,     ///< constraint_set3_flag: with level_idc 11, the level is 1b
        kOnlyFrames = 0x08,  ///< constraint_set4_flag
        kNoBSlices = 0x04    ///< constraint_set5_flag
    };
    constexpr uint32_t kHighProfile = 100, kLevel1bIdc = 11;
    uint32_t kept = kMain;  // true of all streams, the others only as follows
    if (!sets.usesCabac) kept |= kExtended;
    if (!sets.usesCabac && sets.framesOnly && !sets.implicitWeights) kept |= kBaseline;
    if (sets.level == kLevel1bIdc && sets.profile != kHighProfile) kept |= kLevel1b;
    // In the Baseline profile, the last two flags are reserved.
    if (sets.profile != kH264Baseline) kept |= kNoBSlices;
    if (sets.profile != kH264Baseline && sets.framesOnly) kept |= kOnlyFrames;
    return sets.constraints & kept;
}

/// Whether the SPS of the profile has a chroma format, bit depths and scaling matrices.
bool HasChromaFormat(uint32_t profile) {
    constexpr std::array<uint32_t, 10> kProfiles{100, 110, 122, 244, 44, 83, 86, 118, 128, 138};
    return std::ranges::find(kProfiles, profile) != kProfiles.end();
}

// In what follows, the comment after a value is the name of the syntax element.

void WriteH264Usability(HeaderBits& out, const H264ParameterSets& sets) {
    const VideoUsability& usability = sets.usability;
    usability.WriteSignal(out);
    out.Flag(usability.timing.has_value());  // timing_info_present_flag
    if (usability.timing) {
        out.Bits(usability.timing->unitsInTick, 32);  // num_units_in_tick
        out.Bits(usability.timing->timeScale, 32);    // time_scale
        out.Bits(usability.timing->isFixed, 1);       // fixed_frame_rate_flag
    }
    out.Bits(0, 3);  // no HRD parameters, and no pic_struct in SEI messages
    out.Flag(true);  // bitstream_restriction_flag
    out.Flag(true);  // motion_vectors_over_pic_boundaries_flag
    // max_bytes_per_pic_denom to max_dec_frame_buffering
    constexpr uint32_t kNoLimit = 0, kLog2LongestVector = 16, kReordered = 0;
    for (const uint32_t value :
         {kNoLimit, kNoLimit, kLog2LongestVector, kLog2LongestVector, kReordered, sets.referenceFrames}) {
        out.Unsigned(value);
    }
}

/// Writes ref_pic_list_modification(): makes the reference the first one of list 0.
void WriteReference(HeaderBits& out, const H264SliceHeader& slice) {
    constexpr uint32_t kBackwards = 0, kLongTerm = 2, kEnd = 3;  // modification_of_pic_nums_idc
    // Without a modification, the list begins with the latest short-term reference.
    const bool isLatest = !slice.longTermReference && slice.shortTermReference == 0;
    out.Flag(!isLatest);  // ref_pic_list_modification_flag_l0
    if (isLatest) return;
    out.Unsigned(slice.longTermReference ? kLongTerm : kBackwards);
    // long_term_pic_num or abs_diff_pic_num_minus1
    out.Unsigned(slice.longTermReference.value_or(slice.shortTermReference));
    out.Unsigned(kEnd);
}

/// Writes dec_ref_pic_marking(): which pictures decoders keep as references.
void WriteMarking(HeaderBits& out, const H264SliceHeader& slice) {
    if (slice.isIdr) {
        out.Flag(false);                            // no_output_of_prior_pics_flag
        out.Flag(slice.longTermIndex.has_value());  // long_term_reference_flag
        return;
    }
    constexpr uint32_t kEnd = 0, kForget = 1, kSetLimit = 4,
                       kKeepAs = 6;                    // memory_management_control_operation
    out.Flag(slice.forgotten || slice.longTermIndex);  // adaptive_ref_pic_marking_mode_flag
    if (!slice.forgotten && !slice.longTermIndex) return;
    if (slice.forgotten) {
        out.Unsigned(kForget);
        out.Unsigned(*slice.forgotten);  // difference_of_pic_nums_minus1
    }
    if (slice.longTermIndex) {
        out.Unsigned(kSetLimit);
        out.Unsigned(slice.longTermLimit);  // max_long_term_frame_idx_plus1
        out.Unsigned(kKeepAs);
        out.Unsigned(*slice.longTermIndex);  // long_term_frame_idx
    }
    out.Unsigned(kEnd);
}

}  // namespace

NalUnit WriteH264SequenceSet(const H264ParameterSets& sets) {
    NalWriter out(FirstByte::SequenceSet, kH264HeaderBytes);
    out.Bits(sets.profile, 8);  // profile_idc
    out.Bits(ConstraintsOf(sets), 8);
    out.Bits(sets.level, 8);  // level_idc
    out.Unsigned(0);          // seq_parameter_set_id
    if (HasChromaFormat(sets.profile)) {
        out.Unsigned(1);  // chroma_format_idc: 4:2:0
        out.Unsigned(0);  // bit_depth_luma_minus8
        out.Unsigned(0);  // bit_depth_chroma_minus8
        out.Bits(0, 2);   // no lossless blocks, no scaling matrices
    }
    out.Unsigned(sets.frameNumberBits - 4);  // log2_max_frame_num_minus4
    out.Unsigned(sets.orderCountType);       // pic_order_cnt_type
    if (sets.orderCountType == 0) out.Unsigned(sets.log2MaxOrderCountLsbMinus4);
    out.Unsigned(sets.referenceFrames);     // max_num_ref_frames
    out.Flag(sets.allowsFrameNumberGaps);   // gaps_in_frame_num_value_allowed_flag
    out.Unsigned(sets.width / 16 - 1);      // pic_width_in_mbs_minus1
    out.Unsigned(sets.height / 16 - 1);     // pic_height_in_map_units_minus1
    out.Flag(sets.framesOnly);              // frame_mbs_only_flag
    if (!sets.framesOnly) out.Flag(false);  // mb_adaptive_frame_field_flag
    out.Flag(true);                         // direct_8x8_inference_flag
    const bool isCropped = sets.cropRight != 0 || sets.cropBottom != 0;
    out.Flag(isCropped);  // frame_cropping_flag, then left, right, top and bottom
    if (isCropped) {
        for (const uint32_t offset : {0u, sets.cropRight, 0u, sets.cropBottom}) out.Unsigned(offset);
    }
    out.Flag(true);  // vui_parameters_present_flag
    WriteH264Usability(out, sets);
    return out.Close();
}

NalUnit WriteH264PictureSet(const H264ParameterSets& sets) {
    NalWriter out(FirstByte::PictureSet, kH264HeaderBytes);
    out.Unsigned(0);                            // pic_parameter_set_id
    out.Unsigned(0);                            // seq_parameter_set_id
    out.Flag(sets.usesCabac);                   // entropy_coding_mode_flag
    out.Flag(false);                            // bottom_field_pic_order_in_frame_present_flag
    out.Unsigned(0);                            // num_slice_groups_minus1
    out.Unsigned(0);                            // num_ref_idx_l0_default_active_minus1
    out.Unsigned(0);                            // num_ref_idx_l1_default_active_minus1
    out.Flag(false);                            // weighted_pred_flag
    out.Bits(sets.implicitWeights ? 2 : 0, 2);  // weighted_bipred_idc
    for (int i = 0; i < 3; ++i)
        out.Signed(0);                // pic_init_qp_minus26, pic_init_qs_minus26, chroma_qp_index_offset
    out.Flag(true);                   // deblocking_filter_control_present_flag
    out.Flag(sets.constrainedIntra);  // constrained_intra_pred_flag
    out.Flag(false);                  // redundant_pic_cnt_present_flag
    return out.Close();
}

NalUnit WriteH264Delimiter(bool isIntra) {
    NalWriter out(FirstByte::Delimiter, kH264HeaderBytes);
    out.Bits(isIntra ? 0 : 1, 3);  // primary_pic_type
    return out.Close();
}

NalUnit WriteH264RecoveryPoint(uint32_t frames) {
    constexpr uint32_t kRecoveryPoint = 6;  // payloadType
    HeaderBits payload;
    payload.Unsigned(frames);  // recovery_frame_cnt
    payload.Bits(0, 4);        // exact_match_flag, broken_link_flag, changing_slice_group_idc
    return WriteMessage(FirstByte::Information, kH264HeaderBytes, kRecoveryPoint, payload);
}

NalUnit WriteH264Prefix(bool isIdr, bool isReference, uint32_t temporalId) {
    const uint32_t importance = isIdr ? 3 : isReference ? 2 : 0;  // nal_ref_idc
    // Three bytes more than other headers: svc_extension_flag, idr_flag and no_inter_layer_pred_flag; then
    // temporal_id, and output_flag with two reserved bits.
    constexpr uint32_t kScalable = 0x800000, kIdr = 0x400000, kOnlyTemporal = 0x8000, kShown = 7;
    const uint32_t layer = kScalable | (isIdr ? kIdr : 0) | kOnlyTemporal | temporalId << 5 | kShown;
    NalWriter out((importance << 5 | FirstByte::Prefix) << 24 | layer, kH264HeaderBytes + 3);
    if (isReference) out.Bits(0, 2);  // store_ref_base_pic_flag, additional_prefix_nal_unit_extension_flag
    return out.Close();
}

/// Writes the template of the slice headers, with gaps for values that the engine fills in for each slice.
bool WriteH264SliceHeader(const H264ParameterSets& sets, const H264SliceHeader& slice, SliceTemplate& out) {
    constexpr uint32_t kOnlyP = 5, kOnlyI = 7;  // slice_type, if all slices of the picture have the same
    SliceWriter header;
    const auto kind = slice.isReference ? FirstByte::ReferenceSlice : FirstByte::Slice;
    header.Bits(slice.isIdr ? FirstByte::IdrSlice : kind, 8);
    header.Gap(SliceStep::FirstMacroblock);  // first_mb_in_slice
    header.Unsigned(slice.isIntra ? kOnlyI : kOnlyP);
    header.Unsigned(0);                                    // pic_parameter_set_id
    header.Bits(slice.frameNumber, sets.frameNumberBits);  // frame_num
    if (slice.field != H264SliceHeader::Field::None) {
        header.Flag(true);                                           // field_pic_flag
        header.Flag(slice.field == H264SliceHeader::Field::Bottom);  // bottom_field_flag
    }
    if (slice.isIdr) header.Unsigned(slice.idrId);  // idr_pic_id
    if (sets.orderCountType == 0) header.Bits(slice.orderCount, sets.log2MaxOrderCountLsbMinus4 + 4);
    if (!slice.isIntra) {
        header.Flag(false);  // num_ref_idx_active_override_flag
        WriteReference(header, slice);
    }
    if (slice.isIdr || slice.isReference) WriteMarking(header, slice);
    if (sets.usesCabac && !slice.isIntra) header.Unsigned(slice.cabacInitIdc);
    header.Gap(SliceStep::MacroblockQpDelta);           // slice_qp_delta
    header.Unsigned(slice.deblockingDisabled ? 1 : 0);  // disable_deblocking_filter_idc
    if (!slice.deblockingDisabled) {
        header.Signed(slice.alphaOffsetDiv2);  // slice_alpha_c0_offset_div2
        header.Signed(slice.betaOffsetDiv2);   // slice_beta_offset_div2
    }
    return header.Close(out);
}

}  // namespace mmd
