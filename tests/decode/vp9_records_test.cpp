#include "decode/codecs/vp9_records.h"

#include <gtest/gtest.h>

#include "decode/record_bytes.h"

namespace mmd::vp9_records_test {
namespace {

/// Tests that play videos cover most fields of the engine's record. These are the ones that the videos don't
/// use.
TEST(Vp9GpuPictureParameters, ContainTheSyntaxElementsFromTheApplication) {
    // Syntax element, then byte and value in the application's parameters, then byte and value in the record.
    constexpr RecordCase kCases[] = {
        {"CurrPic", 0, 0x85, 6, 5},
        {"frame_type", 2, 0x01, 0, 0x02},
        {"show_frame", 2, 0x02, 0, 0},
        {"error_resilient_mode", 2, 0x04, 0, 0x04},
        {"refresh_frame_context", 2, 0x40, 0, 0x20},
        {"frame_parallel_decoding_mode", 2, 0x80, 0, 0x40},
        {"intra_only", 3, 0x01, 0, 0x08},
        {"frame_context_idx", 3, 0x06, 4, 3},
        {"reset_frame_context", 3, 0x18, 5, 3},
        {"allow_high_precision_mv", 3, 0x20, 0, 0x10},
        {"BitDepthMinus8Chroma", 13, 2, 99, 2},
        {"ref_frame_map", 23, 0xFF, 90, 0x7F},
        {"frame_refs", 90, 0x83, 93, 3},
        {"ref_frame_sign_bias of intra blocks", 91, 1, 94, 0},
        {"ref_frame_sign_bias", 94, 1, 96, 1},
        {"sharpness_level", 96, 7, 9, 7},
        {"mode_ref_delta_update", 97, 0x02, 1, 0x10},
        {"use_prev_in_find_mv_refs", 97, 0x04, 1, 0x20},
        {"base_qindex", 104, 200, 74, 200},
        {"y_dc_delta_q", 106, 0xFD, 75, 0xFD},
        {"uv_dc_delta_q", 107, 0xFC, 77, 0xFC},
        {"uv_ac_delta_q", 108, 0xFB, 76, 0xFB},
        {"temporal_update", 109, 0x04, 1, 0x02},
        {"log2_tile_rows", 193, 2, 79, 2},
        {"uncompressed_header_size_byte_aligned", 195, 1, 113, 1},
        {"first_partition_size", 197, 1, 109, 1},
        {"a constant that the engine expects", 3, 0, 82, 1},
    };
    ExpectInPictureRecord<HostVp9Parameters, Vp9PictureRecord>(kCases);
}

/// A level is that of the segment plus the deltas of the reference and the mode, within 0 to 63. In this
/// test, the deltas are 2 for intra blocks, 0 for the last picture, and -2 - 3 for golden in the second mode.
TEST(Vp9GpuPictureParameters, ContainTheLoopFilterLevelsOfEachSegment) {
    struct Case {
        const char* name;
        int8_t level;                 ///< the picture's filter level
        bool segments;                ///< whether segments have filter levels
        bool absolute;                ///< they replace the picture's level, and aren't added to it
        int16_t value;                ///< that of segment 1
        uint8_t intra, last, golden;  ///< expected in segment 1, by reference; for golden, in the second mode
    };
    constexpr Case kCases[] = {
        {"the picture's level", 10, false, false, 20, 12, 10, 5},
        {"the segment's level", 10, true, true, 20, 22, 20, 15},
        {"the segment's difference from the picture's level", 10, true, false, -4, 8, 6, 1},
        {"too small", 10, true, false, -40, 2, 0, 0},
        {"too large", 60, true, false, 40, 63, 63, 53},
        {"deltas count double from a picture level of 32", 40, true, true, 10, 14, 10, 0},
        {"no level at all", -1, false, false, 0, 63, 0, 0},  // invalid: deltas count 128 times
    };
    for (const Case& test : kCases) {
        HostVp9Parameters host;
        host.filterLevel = test.level;
        host.control.deltasEnabled = 1;
        host.referenceDeltas = {2, 0, -2, -2};
        host.modeDeltas = {0, -3};
        host.segmentFlags = {.enabled = test.segments, .absoluteValues = test.absolute};
        host.segmentMasks[1] = HostVp9Parameters::kHasFilterLevel;
        host.segments[1].filterLevel = test.value;
        Vp9PictureRecord record;
        FillPictureRecord(host, record);
        const Vp9PictureRecord::FilterLevels& levels = record.filterLevels[1];
        EXPECT_EQ(levels[0][0], test.intra) << test.name;
        EXPECT_EQ(levels[1][0], test.last) << test.name;
        EXPECT_EQ(levels[2][1], test.golden) << test.name;

        // Without a loop filter, the levels stay unchanged.
        host.filterLevel = 0;
        FillPictureRecord(host, record);
        EXPECT_EQ(levels[1][0], test.last) << test.name;
    }
}

TEST(Vp9GpuPictureParameters, ContainSegmentsOnlyWhenSegmentationIsOn) {
    HostVp9Parameters host;
    host.treeProbabilities[6] = 7;
    host.predictionProbabilities[2] = 8;
    host.segments[7] = {.quantizer = -2, .filterLevel = -3, .reference = 2, .skip = 1};
    host.segmentMasks[7] = 0xF;
    using Segments = Vp9PictureBuffer::Segments;
    EXPECT_EQ(OctetsOf(DescribeSegments(host)), OctetsOf(Segments{}));
    host.segmentFlags = {.enabled = 1, .absoluteValues = 1};
    const auto bytes = OctetsOf(DescribeSegments(host));
    // Offsets and values: quantiser (two bytes), filter level, reference and skip of segment 7; a probability
    // of each kind; whether the values are absolute; the features that segment 7 has.
    constexpr std::pair<size_t, uint8_t> kExpected[] = {{28, 0xFE}, {29, 0xFF}, {30, 0xFD}, {31, 0x12},
                                                        {38, 7},    {41, 8},    {42, 1},    {50, 0xF}};
    for (const auto& [offset, value] : kExpected) EXPECT_EQ(bytes[offset], value) << offset;
}

}  // namespace
}  // namespace mmd::vp9_records_test
