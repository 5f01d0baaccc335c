#include "videoproc/features/enhance/contrast/histogram_contrast.h"

#include <algorithm>

#include "support/tweak_tool.h"
#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/features/feature_settings.h"

namespace mmd::histogram_contrast_test {
namespace {

HistogramContrastSettings Settings(bool usesHistogram) {
    HistogramContrastSettings settings{
        .adjustsContrast = true, .usesHistogram = usesHistogram, .hasDither = false};
    settings.tuning.smoothingFrames = 1;
    return settings;
}

TEST(LumaPyramid, MeasuresEachPixelOnce) {
    FeatureBed bed(sim::kChip110);
    const OwnedSurface picture =
        bed.Paint([](uint32_t x, uint32_t y) { return x == 300 && y == 190 ? 255
                                                      : x < 200            ? 40
                                                                           : 100; },
                  [](uint32_t, uint32_t) {
                      return std::pair{128, 128};
                  });
    const SurfaceRect area{4, 4, 304, 192};
    LumaPyramid counter(bed.device), meter(bed.device);
    std::optional<CoarseHistogram> counts;
    std::optional<LumaStatistics> measures;
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(counts.has_value(), false);
        ASSERT_EQ(counter.Count(*picture->MainPlane(), area, counts), Status::Ok);
        ASSERT_EQ(meter.Measure(*picture->MainPlane(), area, measures), Status::Ok);
    }
    ASSERT_TRUE(counts && measures);
    EXPECT_EQ((*counts)[5], 196 * 188);
    EXPECT_EQ((*counts)[12], 104 * 188 - 1);
    EXPECT_EQ((*counts)[31], 1);
    EXPECT_EQ(measures->black, 160);
    EXPECT_EQ(measures->white, 1020);
    EXPECT_NEAR(measures->mean, 4 * (40 + 60 * 104.0 / 300), 1);
    EXPECT_NEAR(measures->spread, 4 * 28.6, 1);
}

/// Neither the bars around a video nor the padding of its rows count.
TEST(LumaPyramid, MeasuresNothingBesideTheFilm) {
    FeatureBed bed(sim::kChip110);
    for (const SurfaceRect& film : {SurfaceRect{0, 0, 318, 190}, {5, 13, 303, 152}, {2, 3, 10, 9}}) {
        const OwnedSurface picture = bed.Paint(
            [&](float x, float y) {
                const bool isFilm = x >= film.left && x < film.right && y >= film.top && y < film.bottom;
                return isFilm ? 100 : y < film.top ? 0 : 255;
            },
            [](uint32_t, uint32_t) {
                return std::pair{128, 128};
            });
        LumaPyramid meter(bed.device);
        std::optional<LumaStatistics> measures;
        for (int i = 0; i < 2; ++i)
            ASSERT_EQ(meter.Measure(*picture->MainPlane(), film, measures), Status::Ok);
        ASSERT_TRUE(measures);
        EXPECT_EQ(measures->black, 400) << film.right;
        EXPECT_EQ(measures->white, 400) << film.right;
        EXPECT_NEAR(measures->mean, 400, 1) << film.right;
        EXPECT_LE(measures->spread, 1) << film.right;
    }
}

/// After a GPU hang, the results may be anything, and must be checked.
TEST(LumaPyramid, TakesNoNumbersThatNoPictureHas) {
    for (const int left : {0x7F, 0xFF}) {
        FeatureBed bed(sim::kChip110);
        const OwnedSurface picture = bed.Dull(60, 160);
        LumaPyramid counter(bed.device), meter(bed.device);
        std::optional<CoarseHistogram> counts;
        std::optional<LumaStatistics> measures;
        for (int i = 0; i < 2; ++i) {
            ASSERT_EQ(counter.Count(*picture->MainPlane(), WholeRect(*picture), counts), Status::Ok);
            ASSERT_EQ(meter.Measure(*picture->MainPlane(), WholeRect(*picture), measures), Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            for (const sim::HostCall& call : bed.bed.journal.calls) {
                if (call.callback != sim::Callback::CreateResource) continue;
                const auto view = bed.bed.allocations.View({call.result});
                const bool holdsNumbers = view && view->layout.width <= 2;
                if (holdsNumbers) std::ranges::fill(view->bytes, std::byte(left));
            }
        }
        EXPECT_FALSE(counts) << left;
        EXPECT_FALSE(measures) << left;
    }
}

TEST(LumaPyramid, AddsUpBlocks) {
    FeatureBed bed(sim::kChip110);
    std::array<OwnedSurface, 4> surfaces;
    std::array<VideoSurface*, 4> blocks{};
    for (size_t i = 0; i < surfaces.size(); ++i) {
        surfaces[i] = bed.Make(5, 3, SurfaceFormat::XRGB8888);
        blocks[i] = surfaces[i].get();
        for (uint32_t y = 0; y < 3; ++y) {
            const std::array<float, 5> row{static_cast<float>(i), 1, 0.5f, 100, 100};
            std::memcpy(bed.Row(*surfaces[i], 0, y).data(), row.data(), sizeof(row));
        }
    }
    std::array<float, 4> sums{};
    ASSERT_EQ(ReadBlockSums(blocks, 3, 2, sums), Status::Ok);
    EXPECT_EQ(sums, (std::array{3.0f, 5.0f, 7.0f, 9.0f}));

    sums = {};
    bed.bed.faults.Fail(sim::Callback::LockAllocation);
    EXPECT_NE(ReadBlockSums(blocks, 3, 2, sums), Status::Ok);
    EXPECT_EQ(sums, (std::array{0.0f, 5.0f, 7.0f, 9.0f}));

    std::ranges::fill(bed.Row(*surfaces[1], 0, 0), std::byte{0xFF});
    sums = {};
    EXPECT_EQ(ReadBlockSums(blocks, 3, 2, sums), Status::Ok);
    EXPECT_EQ(sums, (std::array{3.0f, 0.0f, 7.0f, 9.0f})) << "no number";
}

TEST(HistogramContrast, ChangesLumasByItsCurve) {
    for (const bool usesHistogram : {true, false}) {
        FeatureBed bed(sim::kChip120);
        const OwnedSurface dull = bed.Dull(60, 160), target = bed.Target();
        HistogramContrast contrast(bed.device);
        for (int i = 0; i < 2; ++i)
            ASSERT_EQ(contrast.Process(*target, *dull, WholeRect(*dull), Settings(usesHistogram)),
                      Status::Ok);
        const auto curve = bed.CurveOf(*target, *dull);
        EXPECT_GT(curve[160] - curve[60], 104) << usesHistogram;
        EXPECT_TRUE(std::is_sorted(&curve[60], &curve[161]));
    }
}

TEST(HistogramContrast, KeepsItsCurveWhileAPictureIsZoomed) {
    for (const bool usesHistogram : {true, false}) {
        FeatureBed bed(sim::kChip110);
        const OwnedSurface dull = bed.Dull(60, 160), target = bed.Target();
        HistogramContrast contrast(bed.device);
        const auto rangeFor = [&](float edge) {
            const SurfaceRect area{edge, edge, FeatureBed::kWidth - edge, FeatureBed::kHeight - edge};
            EXPECT_EQ(contrast.Process(*target, *dull, area, Settings(usesHistogram)), Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            const auto row = bed.Row(*target, 0, 96);
            const auto [low, high] = std::minmax_element(row.begin() + 60, row.begin() + 260);
            return std::to_integer<int>(*high) - std::to_integer<int>(*low);
        };
        EXPECT_EQ(rangeFor(0), 100);
        for (const float edge : {0, 4, 8, 12}) EXPECT_GT(rangeFor(edge), 104) << usesHistogram << edge;
        contrast.Restart();
        EXPECT_EQ(rangeFor(16), 100);
        EXPECT_GT(rangeFor(16), 104);
        // Measurements from before the feature was switched off don't count.
        EXPECT_EQ(contrast.Process(*target, *dull, WholeRect(*dull), {.hasDither = false}), Status::Ok);
        EXPECT_EQ(rangeFor(16), 100);
    }
}

TEST(HistogramContrast, CountsNoBarsBesideWhatIsShown) {
    constexpr uint32_t kBegin = 13, kEnd = 150;
    FeatureBed bed(sim::kChip110);
    const OwnedSurface dull = bed.Dull(60, 160), barred = bed.Dull(60, 160), target = bed.Target();
    for (uint32_t y = 0; y < FeatureBed::kHeight; ++y)
        if (y < kBegin || y >= kEnd) std::ranges::fill(bed.Row(*barred, 0, y), std::byte{16});
    const SurfaceRect shown{0, kBegin, FeatureBed::kWidth, kEnd};
    const auto rowOf = [&](VideoSurface& film) {
        HistogramContrast contrast(bed.device);
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(contrast.Process(*target, film, WholeRect(film), Settings(true), false, shown),
                      Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        const auto row = bed.Row(*target, 0, 96);
        return std::vector(row.begin(), row.end());
    };
    EXPECT_EQ(rowOf(*barred), rowOf(*dull));
}

TEST(HistogramContrast, FollowsBlackAndWhiteSlowly) {
    TweakTool tool;
    tool.Set(0, "contrastByHistogram", 0);
    FeatureBed bed(sim::HostDescription{.chip = sim::kChip110, .settings = {{"TPActive", "1"}}});
    HistogramContrastSettings settings = ReadHistogramContrastSettings(FeatureSettings(bed.device), true);
    settings.hasDither = false;
    const OwnedSurface dark = bed.Dull(0, 120), brighter = bed.Dull(16, 136), target = bed.Target();
    HistogramContrast contrast(bed.device);
    const auto lumaOf40 = [&](VideoSurface& picture) {
        EXPECT_EQ(contrast.Process(*target, picture, WholeRect(picture), settings), Status::Ok);
        return bed.CurveOf(*target, picture)[40];
    };
    for (int i = 0; i < 2; ++i) lumaOf40(*dark);
    const int before = lumaOf40(*dark);
    int last = before;
    for (int i = 0; i < 60; ++i) {
        const int now = lumaOf40(*brighter);
        EXPECT_NEAR(now, last, 1) << i;
        last = now;
    }
    EXPECT_LT(last, before - 3);
}

TEST(HistogramContrast, BrightensByGammaAndKeepsGrey) {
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
        EXPECT_NEAR(curve[64], keepsHue ? 118 : 128, 2);
        EXPECT_NEAR(bed.At(*target, 1, 20, 20), 128, 1);
    }
}

TEST(HistogramContrast, KnowsNothingOfOtherPictures) {
    ExpectOwnPicturesOnly(sim::kChip110, [](FeatureBed& bed) {
        auto contrast = std::make_unique<HistogramContrast>(bed.device);
        contrast->Restart();
        return [contrast = std::move(contrast)](VideoSurface& to, VideoSurface& from) {
            return contrast->Process(to, from, WholeRect(from), Settings(true));
        };
    });
}

TEST(HistogramContrast, ShowsANewStreamLikeTheFirstOne) {
    FeatureBed bed(sim::kChip110);
    const OwnedSurface picture = bed.Dull(60, 160), target = bed.Target();
    HistogramContrastSettings settings = Settings(true);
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

/// The next video processor has the right curve from its first picture on, whatever the last one has shown:
/// videos start at other positions, and some applications create a processor for each photo.
TEST(HistogramContrast, GoesOnInTheNextVideoProcessor) {
    FeatureBed bed(sim::kChip110);
    const OwnedSurface picture = bed.Dull(60, 160), other = bed.Dull(20, 50), target = bed.Target();
    const auto show = [&](HistogramContrast& contrast, VideoSurface& shown) {
        EXPECT_EQ(contrast.Process(*target, shown, WholeRect(shown), Settings(true)), Status::Ok);
        return bed.BytesOf(*target);
    };
    std::vector<std::byte> last;
    {
        HistogramContrast contrast(bed.device);
        const std::vector<std::byte> first = show(contrast, *picture);
        for (int i = 0; i < 5; ++i) last = show(contrast, *picture);
        EXPECT_FALSE(last == first);
    }
    for (VideoSurface* const before : {picture.get(), other.get()}) {
        {
            HistogramContrast contrast(bed.device);
            for (int i = 0; i < 2; ++i) show(contrast, *before);
        }
        HistogramContrast next(bed.device);
        EXPECT_TRUE(show(next, *picture) == last);
    }
}

TEST(HistogramContrast, ShowsTheSameOnASecondTarget) {
    for (const bool usesHistogram : {true, false})
        ExpectSameOnSecondTarget(sim::kChip110, [usesHistogram](FeatureBed& bed) {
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
