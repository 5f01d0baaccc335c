#include "videoproc/features/enhance/contrast/histogram_contrast.h"

#include <algorithm>

#include "support/tweak_tool.h"
#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/features/feature_settings.h"

namespace mmd::histogram_contrast_test {
namespace {

constexpr size_t kLumaPlane = 0, kChromaPlane = 1;  // of NV12 pictures

/// The lowest and the highest luma of the dull pictures.
constexpr int kLow = 60, kHigh = 160, kRange = kHigh - kLow;

/// Settings whose output is easy to compare: without dithering, and without a delay by smoothing.
/// `usesHistogram`: the contrast curve is made from a histogram, else from black, white and mean.
HistogramContrastSettings Settings(bool usesHistogram) {
    HistogramContrastSettings settings{
        .adjustsContrast = true, .usesHistogram = usesHistogram, .hasDither = false};
    settings.tuning.smoothingFrames = 1;
    return settings;
}

// GPUs without compute shaders measure luma by drawing smaller and smaller pictures, each of which adds up
// blocks of the one before. `Count` makes a histogram, `Measure` finds black, white, mean and deviation. Both
// return the result for the picture before, as the GPU needs time.

TEST(LumaMeasurement, CountsEachPixelOfTheChosenAreaOnce) {
    FeatureBed bed(sim::kChip110);
    const OwnedSurface picture =
        bed.Paint([](uint32_t x, uint32_t y) { return x == 300 && y == 190 ? 255
                                                      : x < 200            ? 40
                                                                           : 100; },
                  [](uint32_t, uint32_t) {
                      return std::pair{128, 128};
                  });
    const SurfaceRect area{4, 4, 304, 192};  // 300 by 188 pixels
    LumaPyramid counter(bed.device), meter(bed.device);
    std::optional<CoarseHistogram> counts;
    std::optional<LumaStatistics> measures;
    for (int i = 0; i < 2; ++i) {  // the results come with the next picture
        EXPECT_EQ(counts.has_value(), false);
        ASSERT_EQ(counter.Count(*picture->MainPlane(), area, counts), Status::Ok);
        ASSERT_EQ(meter.Measure(*picture->MainPlane(), area, measures), Status::Ok);
    }
    ASSERT_TRUE(counts && measures);
    // Each count is for eight values of luma: 40 to 47, 96 to 103, and 248 to 255.
    EXPECT_EQ((*counts)[40 / 8], 196 * 188);
    EXPECT_EQ((*counts)[100 / 8], 104 * 188 - 1);
    EXPECT_EQ((*counts)[255 / 8], 1);
    // These have ten bits. 104 of 300 columns have luma 100, the others 40: the mean is 40 + 60 * 104 / 300,
    // and the standard deviation 60 * sqrt(104 * 196) / 300 = 28.6.
    EXPECT_EQ(measures->black, 4 * 40);
    EXPECT_EQ(measures->white, 4 * 255);
    EXPECT_NEAR(measures->mean, 4 * (40 + 60 * 104.0 / 300), 1);
    EXPECT_NEAR(measures->spread, 4 * 28.6, 1);
}

TEST(LumaMeasurement, IgnoresBlackBarsAndRowPadding) {
    FeatureBed bed(sim::kChip110);
    // The part with the video, of luma 100. What lies above is black, everything else white.
    for (const SurfaceRect& video : {SurfaceRect{0, 0, 318, 190}, {5, 13, 303, 152}, {2, 3, 10, 9}}) {
        const OwnedSurface picture = bed.Paint(
            [&](float x, float y) {
                const bool isVideo = x >= video.left && x < video.right && y >= video.top && y < video.bottom;
                return isVideo ? 100 : y < video.top ? 0 : 255;
            },
            [](uint32_t, uint32_t) {
                return std::pair{128, 128};
            });
        LumaPyramid meter(bed.device);
        std::optional<LumaStatistics> measures;
        for (int i = 0; i < 2; ++i)  // the result comes with the second picture
            ASSERT_EQ(meter.Measure(*picture->MainPlane(), video, measures), Status::Ok);
        ASSERT_TRUE(measures);
        constexpr uint32_t kLuma = 400;  // 100 in ten bits
        EXPECT_EQ(measures->black, kLuma) << video.right;
        EXPECT_EQ(measures->white, kLuma) << video.right;
        EXPECT_NEAR(measures->mean, kLuma, 1) << video.right;
        EXPECT_LE(measures->spread, 1) << video.right;
    }
}

/// The GPU writes its measurements as floats. If it hangs before that, the memory may hold anything.
TEST(LumaMeasurement, DiscardsImpossibleResultsAfterAGpuHang) {
    for (const int garbage : {0x7F, 0xFF}) {  // in each byte: huge numbers, and no numbers
        FeatureBed bed(sim::kChip110);
        const OwnedSurface picture = bed.MakeLowContrast(kLow, kHigh);
        LumaPyramid counter(bed.device), meter(bed.device);
        std::optional<CoarseHistogram> counts;
        std::optional<LumaStatistics> measures;
        for (int i = 0; i < 2; ++i) {
            ASSERT_EQ(counter.Count(*picture->MainPlane(), WholeRect(*picture), counts), Status::Ok);
            ASSERT_EQ(meter.Measure(*picture->MainPlane(), WholeRect(*picture), measures), Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            // Overwrites the results, which lie in the smallest surfaces.
            for (const sim::HostCall& call : bed.bed.journal.calls) {
                if (call.callback != sim::Callback::CreateResource) continue;
                const auto view = bed.bed.allocations.View({call.result});
                const bool hasResults = view && view->layout.width <= 2;
                if (hasResults) std::ranges::fill(view->bytes, std::byte(garbage));
            }
        }
        EXPECT_FALSE(counts) << garbage;
        EXPECT_FALSE(measures) << garbage;
    }
}

TEST(LumaMeasurement, AddsUpBlocksButSkipsUnreadableAndInvalidOnes) {
    // Four surfaces of 5 by 3 floats, of which 3 by 2 are added up.
    constexpr uint32_t kAcross = 3, kDown = 2;
    FeatureBed bed(sim::kChip110);
    std::array<OwnedSurface, 4> surfaces;
    std::array<VideoSurface*, 4> blocks{};
    for (size_t i = 0; i < surfaces.size(); ++i) {
        surfaces[i] = bed.Make(5, 3, SurfaceFormat::XRGB8888);
        blocks[i] = surfaces[i].get();
        for (uint32_t y = 0; y < 3; ++y) {
            const std::array<float, 5> row{static_cast<float>(i), 1, 0.5f, 100, 100};
            std::memcpy(bed.Row(*surfaces[i], kLumaPlane, y).data(), row.data(), sizeof(row));
        }
    }
    // Each row of surface `i` begins with i, 1 and 0.5, so its two rows have the sum 2 * i + 3.
    std::array<float, 4> sums{};
    ASSERT_EQ(ReadBlockSums(blocks, kAcross, kDown, sums), Status::Ok);
    EXPECT_EQ(sums, (std::array{3.0f, 5.0f, 7.0f, 9.0f}));

    // A sum stays as it was if its surface can't be read, or has impossible numbers.
    sums = {};
    bed.bed.faults.Fail(sim::Callback::LockAllocation);
    EXPECT_NE(ReadBlockSums(blocks, kAcross, kDown, sums), Status::Ok);
    EXPECT_EQ(sums, (std::array{0.0f, 5.0f, 7.0f, 9.0f}));

    std::ranges::fill(bed.Row(*surfaces[1], kLumaPlane, 0), std::byte{0xFF});
    sums = {};
    EXPECT_EQ(ReadBlockSums(blocks, kAcross, kDown, sums), Status::Ok);
    EXPECT_EQ(sums, (std::array{3.0f, 0.0f, 7.0f, 9.0f})) << "with NaN";
}

TEST(HistogramContrast, RaisesTheContrastOfDullVideos) {
    for (const bool usesHistogram : {true, false}) {
        FeatureBed bed(sim::kChip120);
        const OwnedSurface dull = bed.MakeLowContrast(kLow, kHigh), target = bed.Target();
        HistogramContrast contrast(bed.device);
        for (int i = 0; i < 2; ++i)
            ASSERT_EQ(contrast.Process(*target, *dull, WholeRect(*dull), Settings(usesHistogram)),
                      Status::Ok);
        const auto curve = bed.CurveOf(*target, *dull);
        // By more than rounding could explain.
        EXPECT_GT(curve[kHigh] - curve[kLow], kRange + 4)
            << (usesHistogram ? "by histogram" : "by black and white");
        EXPECT_TRUE(std::is_sorted(&curve[kLow], &curve[kHigh + 1]));
    }
}

TEST(HistogramContrast, StaysEnabledWhileThePictureIsZoomed) {
    for (const bool usesHistogram : {true, false}) {
        FeatureBed bed(sim::kChip110);
        const OwnedSurface dull = bed.MakeLowContrast(kLow, kHigh), target = bed.Target();
        HistogramContrast contrast(bed.device);
        // Shows the picture without `edge` pixels at each side, and returns the range of luma in a row of the
        // output.
        const auto rangeFor = [&](float edge) {
            const SurfaceRect area{edge, edge, FeatureBed::kWidth - edge, FeatureBed::kHeight - edge};
            EXPECT_EQ(contrast.Process(*target, *dull, area, Settings(usesHistogram)), Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            const auto row = bed.Row(*target, kLumaPlane, 96);
            const auto [low, high] = std::minmax_element(row.begin() + 60, row.begin() + 260);
            return std::to_integer<int>(*high) - std::to_integer<int>(*low);
        };
        EXPECT_EQ(rangeFor(0), kRange);  // the first picture has no measurement before it
        for (const float edge : {0, 4, 8, 12})
            EXPECT_GT(rangeFor(edge), kRange + 4)
                << (usesHistogram ? "by histogram" : "by black and white") << ", cropped by " << edge;
        // After a restart, the first picture has no measurement before it again.
        contrast.Restart();
        EXPECT_EQ(rangeFor(16), kRange);
        EXPECT_GT(rangeFor(16), kRange + 4);
        // Measurements from before the feature was switched off don't count.
        EXPECT_EQ(contrast.Process(*target, *dull, WholeRect(*dull), {.hasDither = false}), Status::Ok);
        EXPECT_EQ(rangeFor(16), kRange);
    }
}

TEST(HistogramContrast, IgnoresBlackBars) {
    constexpr uint32_t kBegin = 13, kEnd = 150;  // lines between the bars
    FeatureBed bed(sim::kChip110);
    const OwnedSurface dull = bed.MakeLowContrast(kLow, kHigh), barred = bed.MakeLowContrast(kLow, kHigh),
                       target = bed.Target();
    for (uint32_t y = 0; y < FeatureBed::kHeight; ++y)
        if (y < kBegin || y >= kEnd) std::ranges::fill(bed.Row(*barred, kLumaPlane, y), std::byte{16});
    const SurfaceRect shown{0, kBegin, FeatureBed::kWidth, kEnd};
    // Returns a row of the output for a video, of which only the part `shown` is visible.
    const auto rowOf = [&](VideoSurface& video) {
        HistogramContrast contrast(bed.device);
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(contrast.Process(*target, video, WholeRect(video), Settings(/*usesHistogram=*/true),
                                       /*isRepeated=*/false, shown),
                      Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        const auto row = bed.Row(*target, kLumaPlane, 96);
        return std::vector(row.begin(), row.end());
    };
    EXPECT_EQ(rowOf(*barred), rowOf(*dull));
}

TEST(HistogramContrast, AdaptsSlowlyWhenBlackAndWhiteLevelsChange) {
    // By a developers' setting, the curve is made from black and white instead of a histogram.
    TweakTool tool;
    tool.Set(0, "contrastByHistogram", 0);
    FeatureBed bed(sim::HostDescription{.chip = sim::kChip110, .settings = {{"TPActive", "1"}}});
    HistogramContrastSettings settings = ReadHistogramContrastSettings(FeatureSettings(bed.device), true);
    settings.hasDither = false;
    const OwnedSurface dark = bed.MakeLowContrast(0, 120), brighter = bed.MakeLowContrast(16, 136),
                       target = bed.Target();
    HistogramContrast contrast(bed.device);
    const auto lumaOf40 = [&](VideoSurface& picture) {
        EXPECT_EQ(contrast.Process(*target, picture, WholeRect(picture), settings), Status::Ok);
        return bed.CurveOf(*target, picture)[40];
    };
    for (int i = 0; i < 2; ++i) lumaOf40(*dark);
    const int before = lumaOf40(*dark);  // the curve for a range from 0 to 120; later, it is 16 to 136
    int last = before;
    // From picture to picture, the new luma for 40 changes by at most 1, but in the end by more than 3.
    for (int i = 0; i < 60; ++i) {
        const int now = lumaOf40(*brighter);
        EXPECT_NEAR(now, last, 1) << i;
        last = now;
    }
    EXPECT_LT(last, before - 3);
}

TEST(HistogramContrast, BrightensByGammaWithoutTintingGrey) {
    for (const bool keepsHue : {false, true}) {
        FeatureBed bed(sim::kChip120);
        const OwnedSurface picture = bed.Paint([](uint32_t x, uint32_t) { return int(16 + x % 220); },
                                               [](uint32_t, uint32_t) {
                                                   return std::pair{128, 128};
                                               });
        const OwnedSurface target = bed.Target();
        HistogramContrast contrast(bed.device);
        ASSERT_EQ(contrast.Process(*target, *picture, WholeRect(*picture),
                                   {.gamma = 0.5f, .keepsHue = keepsHue, .hasDither = false}),
                  Status::Ok);
        const auto curve = bed.CurveOf(*target, *picture);
        // sqrt(64 / 255) * 255 is 128. To keep the hue, RGB is changed instead, whose black is at luma 16.
        EXPECT_NEAR(curve[64], keepsHue ? 118 : 128, 2);
        EXPECT_NEAR(bed.At(*target, kChromaPlane, 20, 20), 128, 1);
    }
}

TEST(HistogramContrast, OutputIsIndependentOfGpuDelayAndEarlierVideos) {
    ExpectReproducibleOutput(sim::kChip110, [](FeatureBed& bed) {
        auto contrast = std::make_unique<HistogramContrast>(bed.device);
        contrast->Restart();
        return [contrast = std::move(contrast)](VideoSurface& to, VideoSurface& from) {
            return contrast->Process(to, from, WholeRect(from), Settings(/*usesHistogram=*/true));
        };
    });
}

/// Also the dithering begins again.
TEST(HistogramContrast, OutputAfterARestartEqualsThatOfANewInstance) {
    FeatureBed bed(sim::kChip110);
    const OwnedSurface picture = bed.MakeLowContrast(kLow, kHigh), target = bed.Target();
    HistogramContrastSettings settings = Settings(/*usesHistogram=*/true);
    settings.hasDither = true;
    HistogramContrast fresh(bed.device), used(bed.device);
    const auto show = [&](HistogramContrast& contrast) {
        EXPECT_EQ(contrast.Process(*target, *picture, WholeRect(*picture), settings), Status::Ok);
        return bed.BytesOf(*target);
    };
    for (int i = 0; i < 5; ++i) show(used);
    used.Restart();
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(show(used) == show(fresh)) << i;
}

/// Each picture gets the contrast that was measured in the one before, so a device's very first picture keeps
/// its own. Later video processors measure their first picture before they draw it. It then has the right
/// contrast at once, whatever the processor before has shown: some applications create one for each photo.
TEST(HistogramContrast, AdjustsTheFirstPictureOfTheNextVideoProcessorAtOnce) {
    FeatureBed bed(sim::kChip110);
    const OwnedSurface picture = bed.MakeLowContrast(kLow, kHigh), other = bed.MakeLowContrast(20, 50),
                       target = bed.Target();
    // Processes a picture, and returns the output.
    const auto show = [&](HistogramContrast& contrast, VideoSurface& shown) {
        EXPECT_EQ(contrast.Process(*target, shown, WholeRect(shown), Settings(/*usesHistogram=*/true)),
                  Status::Ok);
        return bed.BytesOf(*target);
    };
    std::vector<std::byte> last;
    {
        HistogramContrast contrast(bed.device);
        // The device's very first picture is shown as it is. `last` has the right contrast.
        const std::vector<std::byte> first = show(contrast, *picture);
        for (int i = 0; i < 5; ++i) last = show(contrast, *picture);
        EXPECT_FALSE(last == first);
    }
    // The processor before has shown the same picture, or a darker one. The next one's first picture must
    // have the right contrast in both cases.
    for (VideoSurface* const before : {picture.get(), other.get()}) {
        {
            HistogramContrast contrast(bed.device);
            for (int i = 0; i < 2; ++i) show(contrast, *before);
        }
        HistogramContrast next(bed.device);
        EXPECT_TRUE(show(next, *picture) == last);
    }
}

TEST(HistogramContrast, DrawsIdenticalPicturesToSeveralTargets) {
    for (const bool usesHistogram : {true, false})
        ExpectSamePictureOnEachTarget(sim::kChip110, [usesHistogram](FeatureBed& bed) {
            HistogramContrastSettings settings = Settings(usesHistogram);
            settings.hasDither = true;
            return [settings, contrast = std::make_unique<HistogramContrast>(bed.device)](
                       VideoSurface& to, VideoSurface& from, bool isRepeated) {
                return contrast->Process(to, from, WholeRect(from), settings, isRepeated);
            };
        });
}

}  // namespace
}  // namespace mmd::histogram_contrast_test
