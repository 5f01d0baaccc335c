#include "encode/newer/pictures/hevc_headers.h"

#include <bit>

namespace mmd {
namespace {

/// nal_unit_type: the standard's names are in the comments.
enum UnitType : uint32_t {
    kDisposable = 0,          ///< TRAIL_N
    kTrailing = 1,            ///< TRAIL_R
    kLayerTop = 2,            ///< TSA_N
    kLayerReference = 3,      ///< TSA_R
    kFirstRandomAccess = 16,  ///< from here on: random access points
    kIdr = 20,                ///< IDR_N_LP
    kRandomAccess = 21,       ///< CRA_NUT
    kVideoSet = 32,
    kSequenceSet = 33,
    kPictureSet = 34,
    kDelimiter = 35,
    kInformation = 39,  ///< SEI
};

/// The header of a NAL unit, two bytes: its type, and nuh_temporal_id_plus1.
constexpr uint32_t kHevcHeaderBytes = 2;
constexpr uint32_t HeaderOf(uint32_t type, uint32_t layer = 0) { return type << 9 | (layer + 1); }

/// The engines divide pictures into coding blocks of 64 x 64 to 8 x 8 samples.
constexpr uint32_t kLog2LargestBlock = 6, kLog2SmallestBlock = 3;

// For each number of layers: layer, position of the reference, `set`, `setWithoutAnchor`.
constexpr HevcLayers::Position kPositions1[] = {{0, 0, 0}};
constexpr HevcLayers::Position kPositions2[] = {{1, 0, 0}, {0, 0, 1}};
constexpr HevcLayers::Position kPositions3[] = {{2, 0, 0}, {1, 0, 1}, {2, 2, 2, 0}, {0, 0, 3}};
constexpr HevcLayers::Position kPositions4[] = {{3, 0, 0},    {2, 0, 1},    {3, 2, 2, 0}, {1, 0, 3},
                                                {3, 4, 4, 0}, {2, 4, 5, 1}, {3, 6, 6, 0}, {0, 0, 7}};

/// The reference picture sets of all patterns; patterns with fewer layers use the first ones. {1, 3}: the
/// picture refers to the one before it, and decoders also keep the one that is 3 before it.
constexpr HevcLayers::Set kSets[] = {{{1}}, {{2}}, {{1, 3}}, {{4}}, {{1, 5}}, {{2, 6}}, {{1, 7}}, {{8}}};

// For 1 to 4 layers: short-term pictures, positions, reference picture sets.
constexpr HevcLayers kLayers[] = {{1, kPositions1, std::span(kSets).first(1)},
                                  {1, kPositions2, std::span(kSets).first(2)},
                                  {2, kPositions3, std::span(kSets).first(4)},
                                  {3, kPositions4, kSets}};

// In what follows, the comment after a value is the name of the syntax element.

/// Writes profile_tier_level().
void WriteProfile(HeaderBits& out, const HevcParameterSets& sets) {
    constexpr uint32_t kMain = 1, kMainTen = 2;
    // general_profile_compatibility_flag: a bit for each profile, from the highest bit (0) down. Streams of
    // the Main profile are also compatible with Main 10.
    constexpr uint32_t kMainTenPlayers = 1u << (31 - kMainTen);
    constexpr uint32_t kMainPlayers = 1u << (31 - kMain) | kMainTenPlayers;
    // general_progressive_source_flag, _non_packed_constraint_flag and _frame_only_constraint_flag
    constexpr uint32_t kProgressiveFrames = 0xB0000000;
    out.Bits(0, 2);                                                  // general_profile_space
    out.Bits(sets.tier, 1);                                          // general_tier_flag
    out.Bits(sets.hasTenBits ? kMainTen : kMain, 5);                 // general_profile_idc
    out.Bits(sets.hasTenBits ? kMainTenPlayers : kMainPlayers, 32);  // general_profile_compatibility_flag
    out.Bits(kProgressiveFrames, 32);
    out.Bits(0, 16);          // reserved, like the 28 bits before
    out.Bits(sets.level, 8);  // general_level_idc
    // The temporal layers have no profiles or levels of their own: two flags for each of 8 possible layers.
    if (sets.layers > 1) out.Bits(0, 16);
}

/// Writes how many pictures the DPB needs.
void WriteMemory(HeaderBits& out, const HevcParameterSets& sets) {
    out.Flag(false);                              // sub_layer_ordering_info_present_flag
    out.Unsigned(sets.maxDecPicBufferingMinus1);  // max_dec_pic_buffering_minus1
    out.Unsigned(0);                              // max_num_reorder_pics
    out.Unsigned(0);                              // max_latency_increase_plus1
}

/// Writes the short-term reference picture sets, from which slices choose. Each has one picture that the
/// current one refers to, and perhaps an earlier one that decoders keep for later pictures.
void WriteReferenceSets(HeaderBits& out, const HevcParameterSets& sets) {
    const HevcLayers& layers = HevcLayers::Of(sets.layers);
    out.Unsigned(static_cast<uint32_t>(layers.sets.size()));  // num_short_term_ref_pic_sets
    for (size_t i = 0; i < layers.sets.size(); ++i) {
        const std::array<uint8_t, 2>& distances = layers.sets[i].distances;
        if (i > 0) out.Flag(false);               // inter_ref_pic_set_prediction_flag
        out.Unsigned(distances[1] != 0 ? 2 : 1);  // num_negative_pics
        out.Unsigned(0);                          // num_positive_pics
        out.Unsigned(distances[0] - 1u);          // delta_poc_s0_minus1
        out.Flag(true);                           // used_by_curr_pic_s0_flag
        if (distances[1] == 0) continue;
        out.Unsigned(distances[1] - distances[0] - 1u);  // delta_poc_s0_minus1
        out.Flag(false);                                 // used_by_curr_pic_s0_flag
    }
}

void WriteHevcUsability(HeaderBits& out, const VideoUsability& usability) {
    usability.WriteSignal(out);
    out.Bits(0, 3);  // neutral_chroma_indication_flag, field_seq_flag, frame_field_info_present_flag
    out.Flag(usability.displayWindow.has_value());  // default_display_window_flag
    if (usability.displayWindow) {
        for (const uint32_t offset : *usability.displayWindow) out.Unsigned(offset);
    }
    out.Flag(usability.timing.has_value());  // vui_timing_info_present_flag
    if (usability.timing) {
        out.Bits(usability.timing->unitsInTick, 32);  // vui_num_units_in_tick
        out.Bits(usability.timing->timeScale, 32);    // vui_time_scale
        out.Flag(usability.timing->isFixed != 0);     // vui_poc_proportional_to_timing_flag
        if (usability.timing->isFixed != 0) out.Unsigned(usability.timing->ticksMinus1);
        out.Flag(false);  // vui_hrd_parameters_present_flag
    }
    out.Flag(false);  // bitstream_restriction_flag
}

uint32_t UnitTypeOf(HevcPictureType type) {
    constexpr std::array<uint32_t, 6> kTypes{kIdr,        kRandomAccess, kLayerTop, kLayerReference,
                                             kDisposable, kTrailing};
    return kTypes[static_cast<size_t>(type)];
}

/// Writes which pictures decoders keep: a reference picture set (of the SPS, or empty), and long-term ones.
void WriteKeptPictures(HeaderBits& out, const HevcParameterSets& sets, const HevcSliceHeader& slice) {
    const auto setCount = static_cast<uint32_t>(HevcLayers::Of(sets.layers).sets.size());
    out.Flag(slice.referenceSet.has_value());  // short_term_ref_pic_set_sps_flag
    if (slice.referenceSet) {
        // short_term_ref_pic_set_idx, with as many bits as the highest index needs
        out.Bits(*slice.referenceSet, static_cast<uint32_t>(std::bit_width(setCount - 1)));
    } else {
        out.Flag(false);  // inter_ref_pic_set_prediction_flag
        out.Unsigned(0);  // num_negative_pics
        out.Unsigned(0);  // num_positive_pics
    }
    if (sets.longTermSlots == 0) return;
    out.Unsigned(slice.longTermCount);  // num_long_term_pics
    // The high bits of each POC are coded as the difference to those of the picture before it in the list.
    uint32_t highBits = slice.orderCount >> sets.log2MaxOrderCountLsb;
    for (const auto& [orderCount, isReference] : std::span(slice.longTerm).first(slice.longTermCount)) {
        out.Bits(orderCount, sets.log2MaxOrderCountLsb);                     // poc_lsb_lt
        out.Flag(isReference);                                               // used_by_curr_pic_lt_flag
        out.Flag(true);                                                      // delta_poc_msb_present_flag
        out.Unsigned(highBits - (orderCount >> sets.log2MaxOrderCountLsb));  // delta_poc_msb_cycle_lt
        highBits = orderCount >> sets.log2MaxOrderCountLsb;
    }
}

}  // namespace

const HevcLayers& HevcLayers::Of(uint32_t count) { return kLayers[std::clamp(count, 1u, 4u) - 1]; }

NalUnit WriteHevcVideoSet(const HevcParameterSets& sets) {
    NalWriter out(HeaderOf(kVideoSet), kHevcHeaderBytes);
    out.Bits(0, 4);                // vps_video_parameter_set_id
    out.Bits(3, 2);                // vps_base_layer_internal_flag, vps_base_layer_available_flag
    out.Bits(0, 6);                // vps_max_layers_minus1
    out.Bits(sets.layers - 1, 3);  // vps_max_sub_layers_minus1
    out.Flag(true);                // vps_temporal_id_nesting_flag
    out.Bits(0xFFFF, 16);          // reserved
    WriteProfile(out, sets);
    WriteMemory(out, sets);
    out.Bits(0, 6);   // vps_max_layer_id
    out.Unsigned(0);  // vps_num_layer_sets_minus1
    out.Flag(false);  // vps_timing_info_present_flag
    out.Flag(false);  // vps_extension_flag
    return out.Close();
}

NalUnit WriteHevcSequenceSet(const HevcParameterSets& sets) {
    NalWriter out(HeaderOf(kSequenceSet), kHevcHeaderBytes);
    out.Bits(0, 4);                // sps_video_parameter_set_id
    out.Bits(sets.layers - 1, 3);  // sps_max_sub_layers_minus1
    out.Flag(true);                // sps_temporal_id_nesting_flag
    WriteProfile(out, sets);
    out.Unsigned(0);            // sps_seq_parameter_set_id
    out.Unsigned(1);            // chroma_format_idc: 4:2:0
    out.Unsigned(sets.width);   // pic_width_in_luma_samples
    out.Unsigned(sets.height);  // pic_height_in_luma_samples
    const bool isCropped = sets.cropRight != 0 || sets.cropBottom != 0;
    out.Flag(isCropped);  // conformance_window_flag, then left, right, top and bottom
    if (isCropped) {
        for (const uint32_t offset : {0u, sets.cropRight, 0u, sets.cropBottom}) out.Unsigned(offset);
    }
    for (int i = 0; i < 2; ++i) out.Unsigned(sets.hasTenBits ? 2 : 0);  // bit_depth_minus8: luma, chroma
    out.Unsigned(sets.log2MaxOrderCountLsb - 4);                        // log2_max_pic_order_cnt_lsb_minus4
    WriteMemory(out, sets);
    constexpr uint32_t kDepth = kLog2LargestBlock - kLog2SmallestBlock;
    // log2_min_luma_coding_block_size_minus3, log2_diff_max_min_luma_coding_block_size, the same two of
    // transform blocks (minus2: half as large), max_transform_hierarchy_depth_inter and _intra
    for (const uint32_t value :
         {kLog2SmallestBlock - 3, kDepth, kLog2SmallestBlock - 3, kDepth, kDepth + 1, kDepth + 1}) {
        out.Unsigned(value);
    }
    out.Flag(false);                      // scaling_list_enabled_flag
    out.Flag(sets.asymmetricPartitions);  // amp_enabled_flag
    out.Flag(sets.sampleAdaptiveOffset);  // sample_adaptive_offset_enabled_flag
    out.Flag(false);                      // pcm_enabled_flag
    WriteReferenceSets(out, sets);
    out.Flag(sets.longTermSlots != 0);             // long_term_ref_pics_present_flag
    if (sets.longTermSlots != 0) out.Unsigned(0);  // num_long_term_ref_pics_sps
    out.Flag(false);                               // sps_temporal_mvp_enabled_flag
    out.Flag(sets.strongSmoothing);                // strong_intra_smoothing_enabled_flag
    out.Flag(sets.usability.HasAny());             // vui_parameters_present_flag
    if (sets.usability.HasAny()) WriteHevcUsability(out, sets.usability);
    out.Flag(false);  // sps_extension_present_flag
    return out.Close();
}

NalUnit WriteHevcPictureSet(const HevcParameterSets& sets) {
    NalWriter out(HeaderOf(kPictureSet), kHevcHeaderBytes);
    out.Unsigned(0);                           // pps_pic_parameter_set_id
    out.Unsigned(0);                           // pps_seq_parameter_set_id
    out.Flag(true);                            // dependent_slice_segments_enabled_flag
    out.Bits(0, 5);                            // output_flag_present_flag to sign_data_hiding_enabled_flag
    out.Flag(true);                            // cabac_init_present_flag
    out.Unsigned(0);                           // num_ref_idx_l0_default_active_minus1
    out.Unsigned(0);                           // num_ref_idx_l1_default_active_minus1
    out.Signed(0);                             // init_qp_minus26
    out.Flag(sets.constrainedIntra);           // constrained_intra_pred_flag
    out.Flag(sets.transformSkip);              // transform_skip_enabled_flag
    out.Flag(sets.qpDeltaEnabled);             // cu_qp_delta_enabled_flag
    if (sets.qpDeltaEnabled) out.Unsigned(0);  // diff_cu_qp_delta_depth
    out.Signed(sets.cbQpOffset);               // pps_cb_qp_offset
    out.Signed(sets.crQpOffset);               // pps_cr_qp_offset
    out.Bits(0, 6);                            // no weighted prediction, lossless blocks, tiles or wavefronts
    out.Flag(sets.filtersAcrossSlices);        // pps_loop_filter_across_slices_enabled_flag
    out.Flag(true);                            // deblocking_filter_control_present_flag
    out.Flag(false);                           // deblocking_filter_override_enabled_flag
    out.Flag(sets.deblockingDisabled);         // pps_deblocking_filter_disabled_flag
    if (!sets.deblockingDisabled) {
        out.Signed(sets.betaOffsetDiv2);  // pps_beta_offset_div2
        out.Signed(sets.tcOffsetDiv2);    // pps_tc_offset_div2
    }
    out.Bits(0, 2);  // pps_scaling_list_data_present_flag, lists_modification_present_flag
    out.Unsigned(sets.log2MergeLevelMinus2);  // log2_parallel_merge_level_minus2
    out.Bits(0, 2);                           // no extensions
    return out.Close();
}

NalUnit WriteHevcDelimiter(bool isIntra, uint32_t layer) {
    NalWriter out(HeaderOf(kDelimiter, layer), kHevcHeaderBytes);
    out.Bits(isIntra ? 0 : 1, 3);  // pic_type
    return out.Close();
}

/// Writes the template of the slice headers, with gaps for values that the engine fills in for each slice.
bool WriteHevcSliceHeader(const HevcParameterSets& sets, const HevcSliceHeader& slice, SliceTemplate& out) {
    constexpr uint32_t kPSlice = 1, kISlice = 2;  // slice_type
    const uint32_t type = UnitTypeOf(slice.type);
    SliceWriter header;
    header.Bits(HeaderOf(type, slice.layer), 16);
    header.Gap(SliceStep::FirstSegment);                 // first_slice_segment_in_pic_flag
    if (type >= kFirstRandomAccess) header.Flag(false);  // no_output_of_prior_pics_flag
    header.Unsigned(0);                                  // slice_pic_parameter_set_id
    header.Gap(SliceStep::SegmentAddress);  // dependent_slice_segment_flag, slice_segment_address
    header.Gap(SliceStep::SliceBegin);
    header.Unsigned(slice.isIntra ? kISlice : kPSlice);
    if (type != kIdr) {
        header.Bits(slice.orderCount, sets.log2MaxOrderCountLsb);  // slice_pic_order_cnt_lsb
        WriteKeptPictures(header, sets, slice);
    }
    if (sets.sampleAdaptiveOffset)
        header.Gap(SliceStep::SaoFlags);  // slice_sao_luma_flag, slice_sao_chroma_flag
    if (!slice.isIntra) {
        header.Flag(false);                             // num_ref_idx_active_override_flag
        header.Flag((slice.cabacInitMode & 1) != 0);    // cabac_init_flag
        header.Unsigned(5 - slice.maxMergeCandidates);  // five_minus_max_num_merge_cand
    }
    header.Gap(SliceStep::SliceQpDelta);  // slice_qp_delta
    // slice_loop_filter_across_slices_enabled_flag is only there if the slice has a filter, deblocking or
    // SAO. If the stream has SAO, only the engine knows whether the slice uses it, and writes the flag.
    if (sets.filtersAcrossSlices && sets.sampleAdaptiveOffset) {
        header.Gap(SliceStep::LoopFilterFlag);
    } else if (sets.filtersAcrossSlices && !sets.deblockingDisabled) {
        header.Flag(true);
    }
    return header.Close(out);
}

NalUnit WriteHevcRecoveryPoint(uint32_t orders) {
    constexpr uint32_t kRecoveryPoint = 6;  // payloadType
    HeaderBits payload;
    payload.Signed(static_cast<int32_t>(orders));  // recovery_poc_cnt
    payload.Bits(0, 2);                            // exact_match_flag, broken_link_flag
    return WriteMessage(HeaderOf(kInformation), kHevcHeaderBytes, kRecoveryPoint, payload);
}

NalUnit WriteHevcMasteringDisplay(const EncodeMasteringDisplay& display) {
    constexpr uint32_t kMasteringDisplay = 137;  // payloadType
    HeaderBits payload;
    for (size_t i = 0; i < 3; ++i) {
        payload.Bits(display.x[i], 16);  // display_primaries_x
        payload.Bits(display.y[i], 16);  // display_primaries_y
    }
    payload.Bits(display.whiteX, 16);     // white_point_x
    payload.Bits(display.whiteY, 16);     // white_point_y
    payload.Bits(display.brightest, 32);  // max_display_mastering_luminance
    payload.Bits(display.darkest, 32);    // min_display_mastering_luminance
    return WriteMessage(HeaderOf(kInformation), kHevcHeaderBytes, kMasteringDisplay, payload);
}

NalUnit WriteHevcContentLight(const EncodeContentLight& light) {
    constexpr uint32_t kContentLight = 144;  // payloadType
    HeaderBits payload;
    payload.Bits(light.brightest, 16);      // max_content_light_level
    payload.Bits(light.brightestMean, 16);  // max_pic_average_light_level
    return WriteMessage(HeaderOf(kInformation), kHevcHeaderBytes, kContentLight, payload);
}

}  // namespace mmd
