#include "videoproc/features/enhance/contrast/dynamic_contrast.h"

#include "videoproc/features/enhance/contrast/combined_enhancer.h"
#include "videoproc/features/enhance/contrast/histogram_contrast.h"
#include "videoproc/features/enhance/feature_bed.h"

namespace mmd::dynamic_contrast_test {
namespace {

constexpr size_t kLumaPlane = 0, kChromaPlane = 1;  // of NV12 pictures

/// The methods that compute the new luma for each luma, from the histogram of the picture before.
using Maker = ContrastTableSettings::Maker;

/// The lowest and the highest luma of the dull pictures.
constexpr int kLow = 90, kHigh = 150;

constexpr sim::Chip kChips[] = {sim::kChip110, sim::kChip130, sim::kChip141};

TEST(DynamicContrast, RaisesTheContrastOfDullVideosFromTheSecondPictureOn) {
    for (const sim::Chip& chip : kChips)
        for (const Maker maker : {Maker::EqualiserShader, Maker::CpuEqualiser, Maker::CpuCurve}) {
            SCOPED_TRACE(testing::Message()
                         << "GPU " << chip.family << ", method " << static_cast<int>(maker));
            FeatureBed bed(chip);
            const OwnedSurface dull = bed.MakeLowContrast(kLow, kHigh), target = bed.Target();
            DynamicContrast contrast(bed.device);
            const DynamicContrastSettings settings{.table = {.maker = maker}};
            // Returns the new luma for each luma.
            const auto show = [&] {
                EXPECT_EQ(contrast.Process(*target, *dull, WholeRect(*dull), settings), Status::Ok);
                return bed.CurveOf(*target, *dull);
            };
            auto curve = show();
            // The first picture stays as it is: there is no histogram before it.
            EXPECT_EQ(curve[kLow], kLow);
            EXPECT_EQ(curve[kHigh], kHigh);
            curve = show();
            EXPECT_GT(curve[kHigh] - curve[kLow], 64);  // the picture had 60
            EXPECT_TRUE(std::is_sorted(&curve[kLow], &curve[kHigh + 1]));
            // Saturation stays or grows: U and V were 108 and 148, where 128 is grey.
            EXPECT_LE(bed.At(*target, kChromaPlane, 0, 0), 108);
            EXPECT_GE(bed.At(*target, kChromaPlane, 1, 0), 148);
            // Another video doesn't depend on this one.
            contrast.Restart();
            curve = show();
            EXPECT_EQ(curve[kHigh] - curve[kLow], kHigh - kLow);
        }
}

/// Expects that the first pictures after a seek to another scene get the contrast that they have in a video
/// that has played this scene all the time.
template <typename Contrast, typename Settings>
void ExpectFittingContrastAfterSeek(const sim::Chip& chip, const Settings& settings) {
    FeatureBed bed(chip);
    const OwnedSurface dull = bed.MakeLowContrast(kLow, kHigh), dark = bed.MakeLowContrast(30, 60),
                       target = bed.Target();
    const auto show = [&](Contrast& contrast, VideoSurface& picture, bool isRepeated = false) {
        EXPECT_EQ(contrast.Process(*target, picture, WholeRect(picture), settings, isRepeated), Status::Ok);
        return bed.CurveOf(*target, picture);
    };
    // `playing` has shown the new scene all the time, `seeking` a dark one before.
    Contrast playing(bed.device), seeking(bed.device);
    std::array<int, 256> wanted;
    for (int picture = 0; picture < 3; ++picture) {
        wanted = show(playing, *dull);
        show(seeking, *dark);
    }
    seeking.Jump();  // the seek
    for (const bool isRepeated : {false, true, false}) {
        const auto curve = show(seeking, *dull, isRepeated);
        EXPECT_NEAR(curve[kLow], wanted[kLow], 2);
        EXPECT_NEAR(curve[kHigh], wanted[kHigh], 2);
    }
}

/// A player that seeks while it's paused shows only one picture of the new scene, so its contrast must be
/// right at once.
TEST(DynamicContrast, AdaptsToTheNewSceneInTheFirstPictureAfterASeek) {
    for (const sim::Chip& chip : kChips)
        for (const Maker maker : {Maker::EqualiserShader, Maker::CpuEqualiser, Maker::CpuCurve}) {
            SCOPED_TRACE(testing::Message()
                         << "GPU " << chip.family << ", method " << static_cast<int>(maker));
            ExpectFittingContrastAfterSeek<DynamicContrast>(
                chip, DynamicContrastSettings{.table = {.maker = maker}});
        }
    for (const Maker maker : {Maker::CurveKernel, Maker::CpuCurve}) {
        SCOPED_TRACE(testing::Message() << "CombinedEnhancer, method " << static_cast<int>(maker));
        ExpectFittingContrastAfterSeek<CombinedEnhancer>(
            sim::kChip130, CombinedEnhancerSettings{.hasContrast = true, .table = {.maker = maker}});
    }
    for (const bool usesHistogram : {true, false}) {
        SCOPED_TRACE(testing::Message() << "HistogramContrast, "
                                        << (usesHistogram ? "by histogram" : "by black, white and mean"));
        ExpectFittingContrastAfterSeek<HistogramContrast>(
            sim::kChip110, HistogramContrastSettings{
                               .adjustsContrast = true, .usesHistogram = usesHistogram, .hasDither = false});
    }
}

TEST(DynamicContrast, ComputesTheSameLumaCurveOnGpuAndCpu) {
    for (const Maker byCpu : {Maker::CpuEqualiser, Maker::CpuCurve}) {
        FeatureBed bed(sim::kChip130);
        // Many dark pixels, few bright ones.
        const OwnedSurface picture = bed.Paint(
            [](uint32_t x, uint32_t y) { return int(30 + (x * y) % 97 + (x % 11 == 0 ? y / 2 : 0)); },
            [](uint32_t, uint32_t) {
                return std::pair{128, 128};
            });
        const OwnedSurface flash = bed.MakeLowContrast(200, 250);
        std::array<std::array<int, 256>, 2> curves;
        for (size_t i = 0; i < curves.size(); ++i) {  // first the CPU, then the GPU
            const Maker maker = i == 0                         ? byCpu
                                : byCpu == Maker::CpuEqualiser ? Maker::EqualiserShader
                                                               : Maker::CurveKernel;
            // The flash makes the curve change twice. After it, the curves of both methods are only equal if
            // they have adapted equally fast.
            DynamicContrast contrast(bed.device);
            const OwnedSurface target = bed.Target();
            for (const bool isFlash : {false, false, true, false, false})
                EXPECT_EQ(contrast.Process(*target, isFlash ? *flash : *picture, WholeRect(*picture),
                                           {.table = {.maker = maker}}),
                          Status::Ok);
            curves[i] = bed.CurveOf(*target, *picture);
        }
        // Both agree, and have changed the picture at all. Lumas that the picture lacks are -1.
        int moved = 0;  // the sum of all changes, in 8-bit steps; 0 if the contrast were left as it is
        for (int i = 0; i < 256; ++i) {
            EXPECT_NEAR(curves[0][i], curves[1][i], 1) << "luma " << i;
            if (curves[0][i] >= 0) moved += std::abs(curves[0][i] - i);
        }
        EXPECT_GT(moved, 200);
    }
}

TEST(DynamicContrast, SwitchingBetweenGpuMethodsDoesNotChangeTheResult) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface dull = bed.MakeLowContrast(kLow, kHigh), target = bed.Target();
    DynamicContrast contrast(bed.device);
    const auto show = [&](Maker maker) {
        for (int i = 0; i < 2; ++i)  // the second picture gets contrast by the first one's histogram
            EXPECT_EQ(contrast.Process(*target, *dull, WholeRect(*dull), {.table = {.maker = maker}}),
                      Status::Ok);
        return bed.CurveOf(*target, *dull);
    };
    const auto wanted = show(Maker::CurveKernel);
    show(Maker::EqualiserShader);
    EXPECT_EQ(show(Maker::CurveKernel), wanted);
}

/// Players crop videos, and cover parts of them by a graphics layer. What the viewer doesn't see must not
/// change the contrast of the rest.
TEST(DynamicContrast, MeasuresOnlyTheVisiblePartOfTheVideo) {
    constexpr size_t kColumns = 160;
    constexpr float kRows = 96;
    const SurfaceRect corner{0, 0, kColumns, kRows}, top{0, 0, FeatureBed::kWidth, kRows};
    for (const Maker maker : {Maker::EqualiserShader, Maker::CpuEqualiser, Maker::CurveKernel}) {
        FeatureBed bed(sim::kChip130);
        const OwnedSurface dull = bed.MakeLowContrast(kLow, kHigh), barred = bed.MakeLowContrast(kLow, kHigh),
                           target = bed.Target();
        for (uint32_t y = uint32_t(kRows); y < FeatureBed::kHeight; ++y)
            std::ranges::fill(bed.Row(*barred, kLumaPlane, y), std::byte{16});
        // Shows two areas of a video, and returns a row of the second one. `shown`: the part that isn't
        // covered.
        const auto show = [&](VideoSurface& video, const SurfaceRect& before, const SurfaceRect& now,
                              const std::optional<SurfaceRect>& shown) {
            DynamicContrast contrast(bed.device);
            for (const SurfaceRect& area : {before, now})
                EXPECT_EQ(contrast.Process(*target, video, area, {.table = {.maker = maker}},
                                           /*isRepeated=*/false, shown),
                          Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            const auto row = bed.Row(*target, kLumaPlane, 10);
            return std::vector(row.begin(), row.begin() + kColumns);
        };
        // A cropped picture has the contrast of the whole one. A black lower part doesn't count while it is
        // covered.
        const SurfaceRect all = WholeRect(*dull);
        EXPECT_EQ(show(*dull, all, corner, {}), show(*dull, all, all, {})) << int(maker);
        EXPECT_EQ(show(*barred, all, all, top), show(*barred, top, top, {})) << int(maker);
    }
}

TEST(DynamicContrast, RaisesContrastMoreWithHigherStrength) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface dull = bed.MakeLowContrast(kLow, kHigh), target = bed.Target();
    int last = kHigh - kLow + 1;  // range of the output with the last strength; at first, that of the source
    for (const float strength : {0.3f, 1.0f, 2.0f}) {
        DynamicContrast contrast(bed.device);
        for (int i = 0; i < 2; ++i)
            contrast.Process(*target, *dull, WholeRect(*dull),
                             {.table = {.equaliser = {.strength = strength}}});
        const auto curve = bed.CurveOf(*target, *dull);
        EXPECT_GT(curve[kHigh] - curve[kLow], last);
        last = curve[kHigh] - curve[kLow];
    }
}

TEST(DynamicContrast, DrawsItsCurveOverThePictureForDevelopers) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface dull = bed.MakeLowContrast(kLow, kHigh), target = bed.Target(), marked = bed.Target();
    DynamicContrast contrast(bed.device), drawing(bed.device);
    EXPECT_EQ(contrast.Process(*target, *dull, WholeRect(*dull), {}), Status::Ok);
    EXPECT_EQ(drawing.Process(*marked, *dull, WholeRect(*dull), {.showsCurve = true}), Status::Ok);
    // Nothing has been measured yet, so the curve is a white diagonal. On small pictures, it covers 128 by
    // 128 pixels, half of its usual size. Below the line, the video stays visible.
    constexpr uint32_t kGraphSize = 128;
    for (const uint32_t x : {10u, 64u, 120u}) {
        const uint32_t line = kGraphSize - x, below = line + 8;  // rows of the picture
        EXPECT_EQ(bed.At(*marked, kLumaPlane, x, line), 255) << x;
        EXPECT_EQ(bed.At(*marked, kLumaPlane, x, below), bed.At(*target, kLumaPlane, x, below)) << x;
    }
}

TEST(DynamicContrast, OutputIsIndependentOfGpuDelayAndEarlierVideos) {
    for (const Maker maker : {Maker::EqualiserShader, Maker::CurveKernel, Maker::CpuEqualiser})
        ExpectReproducibleOutput(sim::kChip130, [maker](FeatureBed& bed) {
            return [maker, contrast = std::make_unique<DynamicContrast>(bed.device)](VideoSurface& to,
                                                                                     VideoSurface& from) {
                return contrast->Process(to, from, WholeRect(from), {.table = {.maker = maker}});
            };
        });
}

TEST(DynamicContrast, DrawsIdenticalPicturesToSeveralTargets) {
    for (const Maker maker : {Maker::EqualiserShader, Maker::CurveKernel, Maker::CpuEqualiser})
        ExpectSamePictureOnEachTarget(sim::kChip130, [maker](FeatureBed& bed) {
            return [maker, contrast = std::make_unique<DynamicContrast>(bed.device)](
                       VideoSurface& to, VideoSurface& from, bool isRepeated) {
                return contrast->Process(to, from, WholeRect(from), {.table = {.maker = maker}}, isRepeated);
            };
        });
}

}  // namespace
}  // namespace mmd::dynamic_contrast_test
