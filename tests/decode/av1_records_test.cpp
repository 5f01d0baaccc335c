#include "decode/codecs/av1_records.h"

#include <array>
#include <gtest/gtest.h>

#include "decode/record_bytes.h"

namespace mmd::av1_records_test {
namespace {

/// Tests that play videos cover most fields of the engine's record. These are the fields that the simulated
/// engine doesn't read, and those of coding tools that the videos don't use.
TEST(Av1GpuPictureParameters, ContainTheSyntaxElementsFromTheApplication) {
    // Syntax element, then byte and value in the application's parameters, then byte and value in the record.
    // In the record, bit 2 of byte 0 and bits 6 and 7 of byte 3 are set for elements that are 0.
    constexpr RecordCase kCases[] = {
        {"seq_profile", 19, 1, 12, 1},
        {"context_update_id", 22, 3, 56, 3},
        {"disable_frame_end_update_cdf", 282, 0x01, 0, 0},
        {"disable_cdf_update", 282, 0x02, 0, 0x06},
        {"reference_mode", 282, 0x04, 48, 2},
        {"enable_ref_frame_mvs", 283, 0x02, 3, 0x40},
        {"reference_frame_update", 283, 0x04, 3, 0x80},
        {"mono_chrome", 284, 0x40, 0, 0x44},
        {"mono_chrome", 284, 0x40, 49, 0},
        {"RefFrameMapTextureIndex", 547, 6, 609, 6},
        {"delta_lf_res", 564, 2, 44, 4},
        {"delta_q_res", 576, 0x06, 43, 8},
        {"qm_y", 583, 0xFF, 1, 0},
        {"cdef y_strengths", 596, 0xC5, 940, 0x17},
        {"a constant that the engine expects", 0, 0, 52, 255},
        {"delta_q_res of 0", 0, 0, 43, 1},
    };
    ExpectInPictureRecord<HostAv1Parameters, Av1PictureRecord>(kCases);
}

TEST(Av1GpuPictureParameters, ContainDerivedTilePositionsAndLosslessSegments) {
    // A picture of two tile columns, whose first reference is in slot 7, with lossless coding in segment 1.
    HostAv1Parameters host;
    host.width = 1920;
    host.superResolution = 16;  // the denominator; the numerator is always 8
    host.coding.superResolution = 1;
    host.tiles = {.columns = 2, .widths = {5, 9}, .heights = {7}};
    host.slots = {1, 2, 3, 4, 5, 6, 7, 9};  // the surface in each slot
    host.references[0].slot = 7;
    host.references[1].slot = 8;  // there are only eight slots
    host.loopFilter.log2RestorationSizes = {6, 5, 2};
    host.quantization.base = 20;
    host.segmentation.control.enabled = 1;
    host.segmentation.masks = {0, 1, 0, 0x40};  // a bit for each feature that a segment has
    host.segmentation.features[1][0] = -20;     // is added to the quantiser
    Av1PictureRecord record;
    FillPictureRecord(host, record);
    EXPECT_EQ(record.codedWidth, 960u) << "1920 * 8 / 16, as super-resolution widens the picture";
    EXPECT_EQ(record.columnStarts[2], 14u) << "the end of the last column";
    EXPECT_EQ(record.rowStarts[1], 7u) << "the end of the last row";
    EXPECT_EQ(record.references[0], 9) << "the surface in slot 7";
    EXPECT_EQ(record.references[1], 0x7F) << "no such slot";
    EXPECT_EQ(record.restorationSizes, (std::array<uint8_t, 3>{1, 0, 0})) << "log2 of the size, minus 5";
    EXPECT_EQ(record.losslessSegments, 2) << "bit 1: quantiser 20 - 20 = 0 in segment 1";
    EXPECT_EQ(record.lastSegment, 3) << "the last one with a feature";
    EXPECT_EQ(record.segmentIdBeforeSkip, 1) << "segment 3 has the feature 6, for skipped blocks";
    host.quantization.chromaAcDeltas[1] = 1;
    FillPictureRecord(host, record);
    EXPECT_EQ(record.losslessSegments, 0) << "chroma isn't lossless any longer";
}

/// Parameters of film grain whose strength for luma is given by points: luma values and the strength there.
Av1GrainRecord WithPoints(std::initializer_list<Av1GrainRecord::Point> points) {
    Av1GrainRecord grain{.apply = 1, .scalingShift = 8, .coefficientShift = 6, .seed = 1234};
    std::ranges::copy(points, grain.lumaPoints.begin());
    grain.lumaPointCount = static_cast<uint8_t>(points.size());
    return grain;
}

TEST(Av1FilmGrain, InterpolatesItsStrengthLinearlyBetweenPoints) {
    struct Case {
        std::initializer_list<Av1GrainRecord::Point> points;
        uint16_t first, middle, last;  ///< strength for the luma values 0, 128 and 255
    };
    const Case cases[] = {
        {{{64, 40}}, 40, 40, 40},
        {{{0, 0}, {255, 255}}, 0, 128, 255},
        // no line is drawn between points at the same position or in the wrong order
        {{{10, 4}, {128, 90}, {128, 7}, {90, 60}}, 4, 60, 60},
        {{}, 0, 0, 0},
    };
    for (const Case& test : cases) {
        Av1GrainTables tables;
        // The table must be overwritten as a whole.
        tables.lumaScaling.fill(99);
        MakeGrain(WithPoints(test.points), tables);
        EXPECT_EQ(tables.lumaScaling[0], test.first);
        EXPECT_EQ(tables.lumaScaling[128], test.middle);
        EXPECT_EQ(tables.lumaScaling[255], test.last);
    }
}

TEST(Av1FilmGrain, UsesLumaStrengthForChromaWhenRequested) {
    Av1GrainRecord grain = WithPoints({{0, 20}, {255, 80}});
    Av1GrainTables tables;
    MakeGrain(grain, tables);
    const auto isBlank = [](const Av1GrainTables::ChromaTemplate& plane) {
        return plane[0].samples == Av1GrainTables::ChromaTemplate{}[0].samples;
    };
    EXPECT_TRUE(isBlank(tables.cb));
    grain.chromaFromLuma = 1;
    MakeGrain(grain, tables);
    EXPECT_FALSE(isBlank(tables.cb));
    EXPECT_FALSE(isBlank(tables.cr));
    EXPECT_EQ(tables.crScaling, tables.lumaScaling);
}

}  // namespace
}  // namespace mmd::av1_records_test
