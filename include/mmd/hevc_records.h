#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/picture_records.h"

// Buffers in which applications describe HEVC pictures to a decoder, and the status report on them. Comments
// name the syntax elements of the standard that fields hold.

namespace mmd {

/// Picture parameters: the contents of a `HostDecodeBuffer::Parameters` buffer.
struct HostHevcParameters {
    static constexpr size_t kReferences = 15;      ///< most pictures in `references`
    static constexpr size_t kUsedReferences = 8;   ///< most pictures in each set of `usedReferences`
    static constexpr uint8_t kNoReference = 0xFF;  ///< an unused entry of `usedReferences`

    struct Format {
        uint16_t chromaFormat : 2 = 1;                ///< chroma_format_idc
        uint16_t separateColorPlanes : 1 = 0;         ///< separate_colour_plane_flag
        uint16_t bitDepthLumaMinus8 : 3 = 0;          ///< bit_depth_luma_minus8
        uint16_t bitDepthChromaMinus8 : 3 = 0;        ///< bit_depth_chroma_minus8
        uint16_t log2MaxOrderCountLsbMinus4 : 4 = 0;  ///< log2_max_pic_order_cnt_lsb_minus4
        uint16_t noReordering : 1 = 0;                ///< 1: output order is decoding order
        uint16_t noBiprediction : 1 = 0;              ///< 1: no picture has B slices
        uint16_t reserved : 1 = 0;
    };

    struct Tools {
        uint32_t scalingLists : 1 = 0;             ///< scaling_list_enabled_flag
        uint32_t asymmetricPartitions : 1 = 0;     ///< amp_enabled_flag
        uint32_t sampleAdaptiveOffset : 1 = 0;     ///< sample_adaptive_offset_enabled_flag
        uint32_t pcm : 1 = 0;                      ///< pcm_enabled_flag
        uint32_t pcmBitDepthLumaMinus1 : 4 = 0;    ///< pcm_sample_bit_depth_luma_minus1
        uint32_t pcmBitDepthChromaMinus1 : 4 = 0;  ///< pcm_sample_bit_depth_chroma_minus1
        uint32_t log2MinPcmBlockMinus3 : 2 = 0;    ///< log2_min_pcm_luma_coding_block_size_minus3
        uint32_t log2DiffPcmBlock : 2 = 0;         ///< log2_diff_max_min_pcm_luma_coding_block_size
        uint32_t pcmLoopFilterDisabled : 1 = 0;    ///< pcm_loop_filter_disabled_flag
        uint32_t longTermPresent : 1 = 0;          ///< long_term_ref_pics_present_flag
        uint32_t temporalVectors : 1 = 0;          ///< sps_temporal_mvp_enabled_flag
        uint32_t strongIntraSmoothing : 1 = 0;     ///< strong_intra_smoothing_enabled_flag
        uint32_t dependentSlices : 1 = 0;          ///< dependent_slice_segments_enabled_flag
        uint32_t outputFlagPresent : 1 = 0;        ///< output_flag_present_flag
        uint32_t extraSliceHeaderBits : 3 = 0;     ///< num_extra_slice_header_bits
        uint32_t signHiding : 1 = 0;               ///< sign_data_hiding_enabled_flag
        uint32_t cabacInitPresent : 1 = 0;         ///< cabac_init_present_flag
        uint32_t reserved : 5 = 0;
    };

    struct Coding {
        uint16_t constrainedIntra : 1 = 0;        ///< constrained_intra_pred_flag
        uint16_t transformSkip : 1 = 0;           ///< transform_skip_enabled_flag
        uint16_t qpDelta : 1 = 0;                 ///< cu_qp_delta_enabled_flag
        uint16_t sliceChromaQpOffsets : 1 = 0;    ///< pps_slice_chroma_qp_offsets_present_flag
        uint16_t weightedPrediction : 1 = 0;      ///< weighted_pred_flag
        uint16_t weightedBiprediction : 1 = 0;    ///< weighted_bipred_flag
        uint16_t transquantBypass : 1 = 0;        ///< transquant_bypass_enabled_flag
        uint16_t tiles : 1 = 0;                   ///< tiles_enabled_flag
        uint16_t entropySync : 1 = 0;             ///< entropy_coding_sync_enabled_flag
        uint16_t uniformTiles : 1 = 0;            ///< uniform_spacing_flag
        uint16_t loopFilterAcrossTiles : 1 = 0;   ///< loop_filter_across_tiles_enabled_flag
        uint16_t loopFilterAcrossSlices : 1 = 0;  ///< pps_loop_filter_across_slices_enabled_flag
        uint16_t deblockingOverride : 1 = 0;      ///< deblocking_filter_override_enabled_flag
        uint16_t deblockingDisabled : 1 = 0;      ///< pps_deblocking_filter_disabled_flag
        uint16_t listChangesPresent : 1 = 0;      ///< lists_modification_present_flag
        uint16_t sliceExtensionPresent : 1 = 0;   ///< slice_segment_header_extension_present_flag
    };

    struct Kind {
        uint16_t randomAccess : 1 = 0;  ///< IRAP picture
        uint16_t idr : 1 = 0;           ///< IDR picture
        uint16_t intra : 1 = 0;         ///< 1: all slices are I slices
        uint16_t reserved : 13 = 0;
    };

    uint16_t widthInMinBlocks = 0;   ///< PicWidthInMinCbsY
    uint16_t heightInMinBlocks = 0;  ///< PicHeightInMinCbsY
    Format format{};
    HostPicture picture{};                    ///< the target
    uint8_t maxPicturesMinus1 = 0;            ///< sps_max_dec_pic_buffering_minus1
    uint8_t log2MinCodingBlockMinus3 = 0;     ///< log2_min_luma_coding_block_size_minus3
    uint8_t log2DiffCodingBlock = 0;          ///< log2_diff_max_min_luma_coding_block_size
    uint8_t log2MinTransformBlockMinus2 = 0;  ///< log2_min_luma_transform_block_size_minus2
    uint8_t log2DiffTransformBlock = 0;       ///< log2_diff_max_min_luma_transform_block_size
    uint8_t transformDepthInter = 0;          ///< max_transform_hierarchy_depth_inter
    uint8_t transformDepthIntra = 0;          ///< max_transform_hierarchy_depth_intra
    uint8_t shortTermSets = 0;                ///< num_short_term_ref_pic_sets
    uint8_t longTermPictures = 0;             ///< num_long_term_ref_pics_sps
    /// num_ref_idx_l0_default_active_minus1 and that of list 1.
    std::array<uint8_t, 2> activeReferencesMinus1{};
    int8_t initQpMinus26 = 0;  ///< init_qp_minus26
    /// NumDeltaPocs of the set from which the first slice predicts its own.
    uint8_t predictedSetEntries = 0;
    /// Bits of the short-term reference picture set in the first slice's header.
    uint16_t referenceSetBits = 0;
    uint16_t reserved22 = 0;
    Tools tools{};
    Coding coding{};
    Kind kind{};
    int8_t cbQpOffset = 0;                          ///< pps_cb_qp_offset
    int8_t crQpOffset = 0;                          ///< pps_cr_qp_offset
    uint8_t tileColumnsMinus1 = 0;                  ///< num_tile_columns_minus1
    uint8_t tileRowsMinus1 = 0;                     ///< num_tile_rows_minus1
    std::array<uint16_t, 19> columnWidthsMinus1{};  ///< column_width_minus1
    std::array<uint16_t, 21> rowHeightsMinus1{};    ///< row_height_minus1
    uint8_t qpDeltaDepth = 0;                       ///< diff_cu_qp_delta_depth
    int8_t betaOffsetDiv2 = 0;                      ///< pps_beta_offset_div2
    int8_t tcOffsetDiv2 = 0;                        ///< pps_tc_offset_div2
    uint8_t log2MergeLevelMinus2 = 0;               ///< log2_parallel_merge_level_minus2
    int32_t orderCount = 0;                         ///< PicOrderCntVal
    /// The decoded picture buffer; unused entries are `HostPicture{}`.
    std::array<HostPicture, kReferences> references{};
    uint8_t reserved139 = 0;
    std::array<int32_t, kReferences> referenceOrderCounts{};  ///< PicOrderCntVal of each
    /// RefPicSetStCurrBefore, RefPicSetStCurrAfter and RefPicSetLtCurr, as indices in `references`.
    std::array<std::array<uint8_t, kUsedReferences>, 3> usedReferences{};
    uint32_t reserved224 = 0;
    uint32_t feedbackNumber = 0;  ///< identifies the picture in status reports
};
static_assert(sizeof(HostHevcParameters) == 232 && offsetof(HostHevcParameters, tools) == 24 &&
              offsetof(HostHevcParameters, columnWidthsMinus1) == 36 &&
              offsetof(HostHevcParameters, orderCount) == 120 &&
              offsetof(HostHevcParameters, usedReferences) == 200);

/// Inverse-quantisation matrices, in the order in which streams have them: the contents of a
/// `HostDecodeBuffer::Matrices` buffer. The first three arrays have lists for intra Y, Cb and Cr, then for
/// inter.
struct HostHevcMatrices {
    std::array<std::array<uint8_t, 16>, 6> lists4x4{};
    std::array<std::array<uint8_t, 64>, 6> lists8x8{};
    std::array<std::array<uint8_t, 64>, 6> lists16x16{};
    std::array<std::array<uint8_t, 64>, 2> lists32x32{};  ///< intra, inter
    std::array<uint8_t, 6> dc16x16{};  ///< scaling_list_dc_coef_minus8 plus 8, for `lists16x16`
    std::array<uint8_t, 2> dc32x32{};  ///< the same for `lists32x32`
};
static_assert(sizeof(HostHevcMatrices) == 1000);

/// What a status report says about a picture.
struct HostHevcStatus {
    uint16_t feedbackNumber = 0;  ///< the lower half of that in its parameters
    HostPicture picture{};
    uint8_t buffer = kAllBuffers;
    uint8_t status = 0;  ///< 0: no error
    uint8_t reserved = 0;
    uint16_t affectedBlocks = 0;  ///< coding tree blocks with errors
};
static_assert(sizeof(HostHevcStatus) == 8);

}  // namespace mmd
