#include "power/bandwidth_model.h"

#include <cstring>
#include <gtest/gtest.h>

namespace mmd::bandwidth_model_test {
namespace {

// Some GPU families with different limits and costs. The model distinguishes revisions of family 130 only.
constexpr uint32_t kFamily110 = 110, kFamily130 = 130, kFamily141 = 141, kFamily142 = 142;
constexpr uint32_t kBasicRevision = 79;  ///< the last one of family 130 that only supports level 1

/// A progressive 1080-line video of 30 pictures per second on a 60 Hz desktop of the same size.
BandwidthInputs Video1080p() {
    return {.memWidthPerChannel = 64,
            .memChannels = 2,
            .memClockHz = 800'000'000,
            .memSizeMB = 512,
            .gpuClockHz = 600'000'000,
            .gpuEngines = 8,
            .srcFps = 30,
            .srcWidth = 1920,
            .srcHeight = 1080,
            .srcPixelDepth = 8,
            .srcOutWidth = 1920,
            .srcOutHeight = 1080,
            .dstPixelDepth = 8,
            .dstWidth = 1920,
            .dstHeight = 1080,
            .dstFps = 60,
            .horizontalFrequencyHz = 67'500,
            .monitorPixelDepth = 8,
            .actualDstWidth = 1920,
            .actualDstHeight = 1080};
}

/// The same inputs with a change.
BandwidthInputs With(void (*change)(BandwidthInputs&)) {
    BandwidthInputs inputs = Video1080p();
    change(inputs);
    return inputs;
}

TEST(BandwidthModel, CalculatesClocksAndBandwidthOfAFeatureLevel) {
    const struct {
        uint32_t family;
        int level;
        BandwidthTotals needs;
    } cases[] = {
        // GPU load = 1920 * 1080 pixels * (cycles of the level * 30 + 0.75 * 60 Hz for the desktop) / 8
        // engines. The levels 6, 4, 1 and 0 take 32, 4.25, 2 and 0.75 cycles for each pixel.
        // The GPU's clock is used by 75 %, the memory's by 65 %, so the requested clocks are that much
        // higher.
        // family, level, {memory clock in Hz, GPU clock in Hz, bytes per second, GPU cycles per second}
        {kFamily141, 6, {248'562'830, 347'328'000, 5'170'106'879, 260'496'000}},
        {kFamily141, 4, {169'008'369, 59'616'000, 3'515'374'079, 44'712'000}},
        {kFamily142, 1, {245'173'907, 36'288'000, 5'099'617'279, 27'216'000}},
        {kFamily110, 0, {249'420'799, 23'328'000, 5'187'952'639, 17'496'000}},
    };
    for (const auto& c : cases) {
        BandwidthTotals totals;
        EXPECT_TRUE(BandwidthModel(c.family, 0).RunModel(c.level, Video1080p(), totals));
        // The last digit depends on the order of the multiplications.
        EXPECT_NEAR(totals.memClockRequestHz, c.needs.memClockRequestHz, 1) << c.family;
        EXPECT_NEAR(totals.gpuClockRequestHz, c.needs.gpuClockRequestHz, 2) << c.family;
        EXPECT_NEAR(static_cast<double>(totals.memBandwidth), static_cast<double>(c.needs.memBandwidth), 2);
        EXPECT_EQ(totals.gpuLoad, c.needs.gpuLoad);
    }
}

/// Interlaced videos cost more than progressive ones at all levels but the one that converts the frame rate.
/// Stabilisation of interlaced video adds the same load to level 1 (as level 3) and to level 4 (as level 5).
TEST(BandwidthModel, InterlacedVideoNeedsMoreThanProgressiveVideo) {
    constexpr uint32_t kProgressive = 0, kInterlaced = 1;
    const auto needs = [](int level, uint32_t scanType) {
        BandwidthInputs video = Video1080p();
        video.srcFps = 60;
        video.scanType = scanType;
        BandwidthTotals totals;
        BandwidthModel(kFamily141, 0).RunModel(level, video, totals);
        return totals;
    };
    constexpr int kConvertsRate = 6;  // level that converts the frame rate of progressive videos
    for (int level = 0; level <= kMaxFeatureLevel; ++level) {
        if (level == kConvertsRate) continue;
        EXPECT_GT(needs(level, kInterlaced).gpuLoad, needs(level, kProgressive).gpuLoad) << level;
        EXPECT_GT(needs(level, kInterlaced).memBandwidth, needs(level, kProgressive).memBandwidth) << level;
    }
    // 14 cycles per pixel, at 60 pictures per second on 8 engines.
    constexpr uint64_t kStabilization = 14 * 1920 * 1080 * 60 / 8;
    EXPECT_EQ(needs(3, kInterlaced).gpuLoad - needs(1, kInterlaced).gpuLoad, kStabilization);
    EXPECT_EQ(needs(5, kInterlaced).gpuLoad - needs(4, kInterlaced).gpuLoad, kStabilization);
    // Level 7: 8 cycles per pixel of the video and 2 of its output, and 3/4 for the desktop.
    EXPECT_EQ(needs(7, kInterlaced).gpuLoad,
              uint64_t{1920 * 1080 * 60} * (8 + 2) / 8 + 1920 * 1080 * 60 * 3 / 4 / 8);
}

TEST(BandwidthModel, AddsTheNeedsOfFurtherVideosUntilOneDoesNotFit) {
    constexpr int kLevel = 1;
    const BandwidthModel model(kFamily110, 0);
    BandwidthTotals totals;
    ASSERT_TRUE(model.RunModel(kLevel, Video1080p(), totals));
    const BandwidthInputs further = With([](BandwidthInputs& in) { in.multipleStream = 1; });
    ASSERT_TRUE(model.RunModel(kLevel, further, totals));
    EXPECT_NEAR(totals.memClockRequestHz, 305'986'215, 1);  // for both videos together

    // After a video that doesn't fit, the totals are those of the videos that run.
    int videos = 2;
    BandwidthTotals before = totals;
    while (model.RunModel(kLevel, further, totals)) {
        ASSERT_LT(++videos, 20) << "no GPU can run so many videos";
        before = totals;
    }
    EXPECT_EQ(totals.memBandwidth, before.memBandwidth);
    EXPECT_EQ(totals.gpuLoad, before.gpuLoad);
}

/// Without stabilisation, the model tries level 6, or 7 for more than 30 pictures per second, then 4, 1 and
/// 0. With stabilisation it tries 5 and 3. Levels 6 and 7 need several memory channels and an 8-bit output.
/// In family 130, levels above 2 need 80 MB of memory.
TEST(BandwidthModel, FindsTheHighestFeatureLevelThatTheGpuCanRun) {
    const struct {
        const char* name;
        uint32_t family;
        uint32_t revision;
        BandwidthInputs inputs;
        int best;             // highest level without stabilisation
        int bestStabilized;   // highest level with stabilisation: 3 or 5
        bool stabilizedFits;  // false: not even the lowest level with stabilisation runs
    } cases[] = {
        {"30 pictures per second", kFamily141, 0, Video1080p(), 6, 5, true},
        {"31 pictures per second", kFamily141, 0, With([](BandwidthInputs& in) { in.srcFps = 31; }), 7, 5,
         true},
        {"ten-bit output", kFamily141, 0, With([](BandwidthInputs& in) { in.dstPixelDepth = 10; }), 4, 5,
         true},
        {"one memory channel", kFamily130, 80, With([](BandwidthInputs& in) { in.memChannels = 1; }), 4, 5,
         true},
        {"levels restricted by the caller", kFamily141, 0,
         With([](BandwidthInputs& in) { in.restrictLevels = 1; }), 1, 3, false},
        {"basic GPU", kFamily130, kBasicRevision, Video1080p(), 1, 3, false},
        {"basic GPU, higher levels forced", kFamily130, kBasicRevision,
         With([](BandwidthInputs& in) { in.forceLevel = 1; }), 6, 5, true},
        {"basic GPU, higher levels forced, 79 MB of memory", kFamily130, kBasicRevision,
         With([](BandwidthInputs& in) { in.forceLevel = 1, in.memSizeMB = 79; }), 1, 3, false},
        // A forced level is used even if the GPU couldn't run it.
        {"level 2 forced, without shader engines", kFamily110, 0,
         With([](BandwidthInputs& in) { in.forceLevel2 = 1, in.gpuEngines = 0; }), 2, 2, true},
        {"GPU clock of 30 MHz", kFamily141, 0, With([](BandwidthInputs& in) { in.gpuClockHz = 30'000'000; }),
         0, 3, false},
    };
    for (const auto& c : cases) {
        BandwidthTotals totals;
        const BandwidthModel model(c.family, c.revision);
        const BestLevel best = model.FindBestLevel(c.inputs, totals);
        EXPECT_EQ(best.level, c.best) << c.name;
        const BestLevel stabilized = model.FindBestSvLevel(c.inputs, totals);
        EXPECT_EQ(stabilized.level, c.bestStabilized) << c.name;
        EXPECT_EQ(stabilized.passed, c.stabilizedFits) << c.name;
    }
}

TEST(BandwidthModel, MaxLevelOverrideReplacesTheHighestLevelOfTheGpu) {
    BandwidthModel model(kFamily141, 0);
    BandwidthTotals totals;
    model.SetMaxLevelOverride(1);
    EXPECT_EQ(model.FindBestLevel(Video1080p(), totals).level, 1);
    model.SetMaxLevelOverride(-1);  // not even level 0
    const BestLevel none = model.FindBestLevel(Video1080p(), totals);
    EXPECT_EQ(none.level, 0);
    EXPECT_FALSE(none.passed);
    model.ClearMaxLevelOverride();
    EXPECT_EQ(model.FindBestLevel(Video1080p(), totals).level, 6) << "as without an override";
}

TEST(BandwidthModel, HugeInputsDoNotFitAndRequestTheHighestClocks) {
    BandwidthInputs inputs;
    std::memset(static_cast<void*>(&inputs), 0xFF, sizeof inputs);  // all values are the highest possible
    // Except for these, as needs are divided by them.
    inputs.memWidthPerChannel = inputs.memChannels = inputs.gpuEngines = 1;
    for (const uint8_t further : {0, 1}) {  // as the first video, and as an additional one
        inputs.multipleStream = further;
        BandwidthTotals totals{0, 0, UINT64_MAX, UINT64_MAX};  // the videos before also need the most
        EXPECT_FALSE(BandwidthModel(kFamily141, 0).RunModel(6, inputs, totals));
        EXPECT_EQ(totals.memClockRequestHz, UINT32_MAX);
        EXPECT_EQ(totals.gpuClockRequestHz, UINT32_MAX);
    }
}

/// Commands of the library's entry for hosts that ask which feature level a GPU can run, and their results.
constexpr uint32_t kNativeMaxLevel = 0, kCheckLevel = 1, kBestLevel = 2, kBestStabilizationLevel = 3,
                   kUnknownCommand = 4;
constexpr uint32_t kSuccess = 0, kWrongRecord = 1, kNoSuchCommand = 2;

TEST(BandwidthCommands, FillInOnlyTheResultsOfTheCommand) {
    const TQVideoCommandInput input{.family = kFamily141, .inputs = Video1080p(), .level = 6};
    TQVideoCommandOutput output;
    EXPECT_EQ(TQVideoCommandDispatcher(kCheckLevel, &input, &output), kSuccess);
    EXPECT_EQ(output.levelPasses, 1);
    EXPECT_EQ(output.bestLevel, 0u);
    EXPECT_EQ(TQVideoCommandDispatcher(kBestLevel, &input, &output), kSuccess);
    EXPECT_EQ(output.bestLevel, 6u);
    EXPECT_EQ(output.stabilizationTotals.gpuLoad, 0u);
    EXPECT_EQ(TQVideoCommandDispatcher(kBestStabilizationLevel, &input, &output), kSuccess);
    EXPECT_EQ(output.bestStabilizationLevel, 5u);
    EXPECT_NE(output.stabilizationTotals.gpuLoad, 0u);
    EXPECT_EQ(TQVideoCommandDispatcher(kUnknownCommand, &input, &output), kNoSuchCommand);
}

TEST(BandwidthCommands, RejectRecordsWithAWrongSizeOrCheckValue) {
    TQVideoCommandInput inputs[3];
    inputs[0].size = 156;  // records have 160 bytes
    inputs[1].check ^= 1;  // the third one stays valid
    TQVideoCommandOutput output;
    EXPECT_EQ(TQVideoCommandDispatcher(kNativeMaxLevel, &inputs[0], &output), kWrongRecord);
    EXPECT_EQ(TQVideoCommandDispatcher(kNativeMaxLevel, &inputs[1], &output), kWrongRecord);
    EXPECT_EQ(TQVideoCommandDispatcher(kNativeMaxLevel, nullptr, &output), kWrongRecord);
    EXPECT_EQ(TQVideoCommandDispatcher(kNativeMaxLevel, &inputs[2], nullptr), kWrongRecord);
    output.size = 0;
    EXPECT_EQ(TQVideoCommandDispatcher(kNativeMaxLevel, &inputs[2], &output), kWrongRecord);
    EXPECT_EQ(output.nativeMaxLevel, 0u);
}

}  // namespace
}  // namespace mmd::bandwidth_model_test
