#include "decode/codecs/hevc_records.h"

#include <gtest/gtest.h>

#include "decode/record_bytes.h"

namespace mmd::hevc_records_test {
namespace {

/// Tests that play videos cover most fields of the engine's record. These are the ones that the videos don't
/// use.
TEST(HevcGpuPictureParameters, ContainTheSyntaxElementsFromTheApplication) {
    // Syntax element, then byte and value in the application's parameters, then byte and value in the record.
    // Several small elements share a byte of the parameters, so a value may lie in its upper bits.
    constexpr RecordCase kCases[] = {
        {"separate_colour_plane_flag", 4, 0x04, 1, 0x01},
        {"chroma_format_idc", 4, 0x02, 8, 2},
        {"bit_depth_chroma_minus8", 5, 0x01, 10, 4},
        {"CurrPic", 6, 0x85, 118, 5},
        {"sps_max_dec_pic_buffering_minus1", 7, 6, 12, 6},
        {"log2_min_transform_block_size_minus2", 10, 1, 15, 1},
        {"num_long_term_ref_pics_sps", 15, 7, 25, 7},
        {"num_ref_idx_l0_default_active_minus1", 16, 8, 26, 8},
        {"num_ref_idx_l1_default_active_minus1", 17, 9, 27, 9},
        {"ucNumDeltaPocsOfRefRpsIdx", 19, 10, 117, 10},
        {"pcm_enabled_flag", 24, 0x08, 0, 0x08},
        {"pcm_sample_bit_depth_luma_minus1", 24, 0x70, 19, 7},
        {"pcm_sample_bit_depth_chroma_minus1", 25, 0x06, 20, 6},
        {"log2_min_pcm_luma_coding_block_size_minus3", 25, 0x20, 21, 2},
        {"log2_diff_max_min_pcm_luma_coding_block_size", 25, 0x40, 22, 1},
        {"pcm_loop_filter_disabled_flag", 26, 0x01, 0, 0x10},
        {"long_term_ref_pics_present_flag", 26, 0x02, 0, 0x20},
        {"dependent_slice_segments_enabled_flag", 26, 0x10, 4, 0x01},
        {"output_flag_present_flag", 26, 0x20, 4, 0x02},
        {"num_extra_slice_header_bits", 26, 0xC0, 23, 3},
        {"num_extra_slice_header_bits", 27, 0x01, 23, 4},
        {"cabac_init_present_flag", 27, 0x04, 4, 0x08},
        {"constrained_intra_pred_flag", 28, 0x01, 4, 0x10},
        {"tiles_enabled_flag", 28, 0x80, 5, 0x08},
        {"slice_segment_header_extension_present_flag", 29, 0x80, 6, 0x08},
        {"flags that only software decoders need", 30, 0x07, 6, 0},
        {"pps_cb_qp_offset", 32, 0xFD, 28, 0xFD},
        {"pps_cr_qp_offset", 33, 0xFC, 29, 0xFC},
        {"num_tile_columns_minus1", 34, 4, 33, 4},
        {"num_tile_rows_minus1", 35, 5, 34, 5},
        {"column_width_minus1", 73, 6, 73, 6},
        {"row_height_minus1", 115, 7, 115, 7},
        {"diff_cu_qp_delta_depth", 116, 2, 32, 2},
        {"pps_beta_offset_div2", 117, 0xFB, 30, 0xFB},
        {"pps_tc_offset_div2", 118, 0xFA, 31, 0xFA},
        {"log2_parallel_merge_level_minus2", 119, 3, 35, 3},
        {"RefPicList", 138, 0x8E, 138, 0x0E},
        {"PicOrderCntValList", 199, 8, 199, 8},
        {"RefPicSetLtCurr", 223, 9, 227, 9},
        {"StatusReportFeedbackNumber", 228, 9, 228, 0},
        {"a constant that the engine expects", 0, 0, 236, 255},
    };
    ExpectInPictureRecord<HostHevcParameters, HevcPictureRecord>(kCases);
}

}  // namespace
}  // namespace mmd::hevc_records_test
