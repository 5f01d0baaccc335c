#include "power/bandwidth_model.h"

#include <cstring>
#include <gtest/gtest.h>

namespace mmd::bandwidth_model_test {
namespace {

/// A 1080-line video on a desktop of the same size.
BandwidthInputs Film() {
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

BandwidthInputs With(void (*change)(BandwidthInputs&)) {
    BandwidthInputs inputs = Film();
    change(inputs);
    return inputs;
}

TEST(BandwidthModel, KnowsTheClocksOfALevel) {
    const struct {
        uint32_t family;
        int level;
        BandwidthTotals needs;
    } cases[] = {
        {141, 6, {248'562'830, 347'328'000, 5'170'106'879, 260'496'000}},
        {141, 4, {169'008'369, 59'616'000, 3'515'374'079, 44'712'000}},
        {142, 1, {245'173'907, 36'288'000, 5'099'617'279, 27'216'000}},
        {110, 0, {249'420'799, 23'328'000, 5'187'952'639, 17'496'000}},
    };
    for (const auto& c : cases) {
        BandwidthTotals totals;
        EXPECT_TRUE(BandwidthModel(c.family, 0).RunModel(c.level, Film(), totals));
        // The last digit depends on the order of the multiplications.
        EXPECT_NEAR(totals.memClockRequestHz, c.needs.memClockRequestHz, 1) << c.family;
        EXPECT_NEAR(totals.gpuClockRequestHz, c.needs.gpuClockRequestHz, 2) << c.family;
        EXPECT_NEAR(static_cast<double>(totals.memBandwidth), static_cast<double>(c.needs.memBandwidth), 2);
        EXPECT_EQ(totals.gpuLoad, c.needs.gpuLoad);
    }
}

/// Interlaced videos cost more than progressive ones at all levels but the one that converts the frame rate.
/// With them, stabilisation adds the same load whatever else runs.
TEST(BandwidthModel, FilmsWithFieldsTakeMoreThanOthers) {
    const auto needs = [](int level, uint32_t scanType) {
        BandwidthInputs film = Film();
        film.srcFps = 60;
        film.scanType = scanType;
        BandwidthTotals totals;
        BandwidthModel(141, 0).RunModel(level, film, totals);
        return totals;
    };
    constexpr int kConvertsRate = 6;  // of progressive videos
    for (int level = 0; level <= kMaxFeatureLevel; ++level) {
        if (level == kConvertsRate) continue;
        EXPECT_GT(needs(level, 1).gpuLoad, needs(level, 0).gpuLoad) << level;
        EXPECT_GT(needs(level, 1).memBandwidth, needs(level, 0).memBandwidth) << level;
    }
    constexpr uint64_t kSteadying = 14 * 1920 * 1080 * 60 / 8;
    EXPECT_EQ(needs(3, 1).gpuLoad - needs(1, 1).gpuLoad, kSteadying);
    EXPECT_EQ(needs(5, 1).gpuLoad - needs(4, 1).gpuLoad, kSteadying);
    EXPECT_EQ(needs(7, 1).gpuLoad, uint64_t{1920 * 1080 * 60} * (8 + 2) / 8 + 1920 * 1080 * 60 * 3 / 4 / 8);
}

TEST(BandwidthModel, FurtherVideosAddUpUntilOneDoesNotFit) {
    const BandwidthModel model(110, 0);
    BandwidthTotals totals;
    ASSERT_TRUE(model.RunModel(1, Film(), totals));
    const BandwidthInputs further = With([](BandwidthInputs& in) { in.multipleStream = 1; });
    ASSERT_TRUE(model.RunModel(1, further, totals));
    EXPECT_NEAR(totals.memClockRequestHz, 305'986'215, 1);

    int videos = 2;
    BandwidthTotals before = totals;
    while (model.RunModel(1, further, totals)) {
        ASSERT_LT(++videos, 20);
        before = totals;
    }
    EXPECT_EQ(totals.memBandwidth, before.memBandwidth);
    EXPECT_EQ(totals.gpuLoad, before.gpuLoad);
}

TEST(BandwidthModel, FindsTheBestLevelThatGpuMemoryAndCallerAllow) {
    const struct {
        const char* name;
        uint32_t family;
        uint32_t revision;
        BandwidthInputs inputs;
        int best;
        int bestSteady;
        bool steadyPasses;
    } cases[] = {
        {"film", 141, 0, Film(), 6, 5, true},
        {"fast film", 141, 0, With([](BandwidthInputs& in) { in.srcFps = 31; }), 7, 5, true},
        {"ten bits", 141, 0, With([](BandwidthInputs& in) { in.dstPixelDepth = 10; }), 4, 5, true},
        {"one channel", 130, 80, With([](BandwidthInputs& in) { in.memChannels = 1; }), 4, 5, true},
        {"kept low", 141, 0, With([](BandwidthInputs& in) { in.restrictLevels = 1; }), 1, 3, false},
        {"basic GPU", 130, 79, Film(), 1, 3, false},
        {"basic GPU, forced", 130, 79, With([](BandwidthInputs& in) { in.forceLevel = 1; }), 6, 5, true},
        {"the same with little memory", 130, 79,
         With([](BandwidthInputs& in) { in.forceLevel = 1, in.memSizeMB = 79; }), 1, 3, false},
        {"level 2 by force", 110, 0, With([](BandwidthInputs& in) { in.forceLevel2 = 1, in.gpuEngines = 0; }),
         2, 2, true},
        {"slow GPU", 141, 0, With([](BandwidthInputs& in) { in.gpuClockHz = 30'000'000; }), 0, 3, false},
    };
    for (const auto& c : cases) {
        BandwidthTotals totals;
        const BandwidthModel model(c.family, c.revision);
        const BestLevel best = model.FindBestLevel(c.inputs, totals);
        EXPECT_EQ(best.level, c.best) << c.name;
        const BestLevel steady = model.FindBestSvLevel(c.inputs, totals);
        EXPECT_EQ(steady.level, c.bestSteady) << c.name;
        EXPECT_EQ(steady.passed, c.steadyPasses) << c.name;
    }
}

TEST(BandwidthModel, CapReplacesTheGpusOwnLimit) {
    BandwidthModel model(141, 0);
    BandwidthTotals totals;
    model.SetMaxLevelOverride(1);
    EXPECT_EQ(model.FindBestLevel(Film(), totals).level, 1);
    model.SetMaxLevelOverride(-1);
    const BestLevel none = model.FindBestLevel(Film(), totals);
    EXPECT_EQ(none.level, 0);
    EXPECT_FALSE(none.passed);
    model.ClearMaxLevelOverride();
    EXPECT_EQ(model.FindBestLevel(Film(), totals).level, 6);
}

TEST(BandwidthModel, AbsurdInputsNeedTheHighestClocksAndDoNotFit) {
    BandwidthInputs inputs;
    std::memset(static_cast<void*>(&inputs), 0xFF, sizeof inputs);
    inputs.memWidthPerChannel = inputs.memChannels = inputs.gpuEngines = 1;
    for (const uint8_t further : {0, 1}) {
        inputs.multipleStream = further;
        BandwidthTotals totals{0, 0, UINT64_MAX, UINT64_MAX};
        EXPECT_FALSE(BandwidthModel(141, 0).RunModel(6, inputs, totals));
        EXPECT_EQ(totals.memClockRequestHz, UINT32_MAX);
        EXPECT_EQ(totals.gpuClockRequestHz, UINT32_MAX);
    }
}

TEST(VideoCommands, AnswerOnlyTheirOwnFields) {
    const TQVideoCommandInput input{.family = 141, .inputs = Film(), .level = 6};
    TQVideoCommandOutput output;
    EXPECT_EQ(TQVideoCommandDispatcher(1, &input, &output), 0u);
    EXPECT_EQ(output.levelPasses, 1);
    EXPECT_EQ(output.bestLevel, 0u);
    EXPECT_EQ(TQVideoCommandDispatcher(2, &input, &output), 0u);
    EXPECT_EQ(output.bestLevel, 6u);
    EXPECT_EQ(output.stabilizationTotals.gpuLoad, 0u);
    EXPECT_EQ(TQVideoCommandDispatcher(3, &input, &output), 0u);
    EXPECT_EQ(output.bestStabilizationLevel, 5u);
    EXPECT_NE(output.stabilizationTotals.gpuLoad, 0u);
    EXPECT_EQ(TQVideoCommandDispatcher(4, &input, &output), 2u);
}

TEST(VideoCommands, RefuseBlocksOfOtherInterfaces) {
    TQVideoCommandInput inputs[3];
    inputs[0].size = 156;
    inputs[1].check ^= 1;
    TQVideoCommandOutput output;
    EXPECT_EQ(TQVideoCommandDispatcher(0, &inputs[0], &output), 1u);
    EXPECT_EQ(TQVideoCommandDispatcher(0, &inputs[1], &output), 1u);
    EXPECT_EQ(TQVideoCommandDispatcher(0, nullptr, &output), 1u);
    EXPECT_EQ(TQVideoCommandDispatcher(0, &inputs[2], nullptr), 1u);
    output.size = 0;
    EXPECT_EQ(TQVideoCommandDispatcher(0, &inputs[2], &output), 1u);
    EXPECT_EQ(output.nativeMaxLevel, 0u);
}

}  // namespace
}  // namespace mmd::bandwidth_model_test
