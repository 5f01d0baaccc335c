#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "decode/codecs/output_depth.h"
#include "mmd/hevc_records.h"

namespace mmd {

/// What the engine reads about an HEVC picture. Comments have the standard's names of syntax elements.
struct HevcPictureRecord {
    static constexpr size_t kReferences = HostHevcParameters::kReferences;

    struct SequenceFlags {
        uint32_t scalingLists : 1 = 0;          ///< scaling_list_enabled_flag
        uint32_t asymmetricPartitions : 1 = 0;  ///< amp_enabled_flag
        uint32_t sampleAdaptiveOffset : 1 = 0;
        uint32_t pcm : 1 = 0;
        uint32_t pcmLoopFilterDisabled : 1 = 0;
        uint32_t longTermPresent : 1 = 0;  ///< long_term_ref_pics_present_flag
        uint32_t temporalVectors : 1 = 0;  ///< sps_temporal_mvp_enabled_flag
        uint32_t strongIntraSmoothing : 1 = 0;
        uint32_t separateColorPlanes : 1 = 0;
        uint32_t engineMark : 1 = 0;  ///< 1 for engines with `DecodeFeature::HevcMark`
        uint32_t reserved : 22 = 0;
    };
    struct PictureFlags {
        uint32_t dependentSlices : 1 = 0;
        uint32_t outputFlagPresent : 1 = 0;
        uint32_t signHiding : 1 = 0;
        uint32_t cabacInitPresent : 1 = 0;
        uint32_t coding : 16 = 0;  ///< the flags of `HostHevcParameters::Coding`
        uint32_t reserved : 12 = 0;
    };

    SequenceFlags sequenceFlags{};
    PictureFlags pictureFlags{};
    uint8_t chromaFormat = 0;
    uint8_t bitDepthLumaMinus8 = 0;
    uint8_t bitDepthChromaMinus8 = 0;
    uint8_t log2MaxOrderCountLsbMinus4 = 0;  ///< log2_max_pic_order_cnt_lsb_minus4
    uint8_t maxPicturesMinus1 = 0;           ///< sps_max_dec_pic_buffering_minus1
    uint8_t log2MinCodingBlockMinus3 = 0;
    uint8_t log2DiffCodingBlock = 0;  ///< log2_diff_max_min_luma_coding_block_size
    uint8_t log2MinTransformBlockMinus2 = 0;
    uint8_t log2DiffTransformBlock = 0;  ///< log2_diff_max_min_transform_block_size
    uint8_t transformDepthInter = 0;     ///< max_transform_hierarchy_depth_inter
    uint8_t transformDepthIntra = 0;     ///< max_transform_hierarchy_depth_intra
    uint8_t pcmBitDepthLumaMinus1 = 0;
    uint8_t pcmBitDepthChromaMinus1 = 0;
    uint8_t log2MinPcmBlockMinus3 = 0;
    uint8_t log2DiffPcmBlock = 0;      ///< log2_diff_max_min_pcm_luma_coding_block_size
    uint8_t extraSliceHeaderBits = 0;  ///< num_extra_slice_header_bits
    uint8_t shortTermSets = 0;         ///< num_short_term_ref_pic_sets
    uint8_t longTermPictures = 0;      ///< num_long_term_ref_pics_sps
    /// num_ref_idx_l0_default_active_minus1, num_ref_idx_l1_default_active_minus1
    std::array<uint8_t, 2> activeReferencesMinus1{};
    int8_t cbQpOffset = 0;
    int8_t crQpOffset = 0;
    int8_t betaOffsetDiv2 = 0;
    int8_t tcOffsetDiv2 = 0;
    uint8_t qpDeltaDepth = 0;  ///< diff_cu_qp_delta_depth
    uint8_t tileColumnsMinus1 = 0;
    uint8_t tileRowsMinus1 = 0;
    uint8_t log2MergeLevelMinus2 = 0;  ///< log2_parallel_merge_level_minus2
    std::array<uint16_t, 19> columnWidthsMinus1{};
    std::array<uint16_t, 21> rowHeightsMinus1{};
    int8_t initQpMinus26 = 0;
    uint8_t predictedSetEntries = 0;  ///< NumDeltaPocs[RefRpsIdx]
    uint8_t picture = 0;              ///< the target, by the index that the application gave it
    uint8_t reserved119 = 0;
    int32_t orderCount = 0;                         ///< PicOrderCntVal
    std::array<uint8_t, kReferences> references{};  ///< surfaces like `picture`; 0x7F for none
    uint8_t reserved139 = 0;
    std::array<int32_t, kReferences> referenceOrderCounts{};
    uint32_t reserved200 = 0;
    /// RefPicSetStCurrBefore, RefPicSetStCurrAfter and RefPicSetLtCurr, as indices of `references`.
    std::array<std::array<uint8_t, HostHevcParameters::kUsedReferences>, 3> usedReferences{};
    // The DC factors of the scaling lists; the lists themselves have a buffer of their own.
    std::array<uint8_t, 6> dc16x16{};
    std::array<uint8_t, 2> dc32x32{};
    uint8_t mark = 255;  ///< the engine expects this value
    uint8_t reserved237 = 0;
    OutputDepth output{};
    std::array<uint8_t, 34> reserved242{};
};
static_assert(sizeof(HevcPictureRecord) == 276 && offsetof(HevcPictureRecord, cbQpOffset) == 28 &&
              offsetof(HevcPictureRecord, initQpMinus26) == 116 &&
              offsetof(HevcPictureRecord, usedReferences) == 204 &&
              offsetof(HevcPictureRecord, output) == 238);

/// Fills the record from the application's parameters. Leaves the DC factors, `output` and both marks.
void FillPictureRecord(const HostHevcParameters& host, HevcPictureRecord& record);

}  // namespace mmd
