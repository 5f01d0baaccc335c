#include "videoproc/features/enhance/contrast/dynamic_contrast.h"

#include "videoproc/features/enhance/contrast/combined_enhancer.h"
#include "videoproc/features/enhance/contrast/histogram_contrast.h"
#include "videoproc/features/enhance/feature_bed.h"

namespace mmd::dynamic_contrast_test {
namespace {

using Maker = ContrastTableSettings::Maker;

constexpr sim::Chip kChips[] = {sim::kChip110, sim::kChip130, sim::kChip141};

TEST(DynamicContrast, StretchesDullPicturesFromTheSecondOn) {
    for (const sim::Chip& chip : kChips)
        for (const Maker maker : {Maker::EqualiserShader, Maker::CpuEqualiser, Maker::CpuCurve}) {
            SCOPED_TRACE(chip.family * 10 + static_cast<int>(maker));
            FeatureBed bed(chip);
            const OwnedSurface dull = bed.Dull(90, 150), target = bed.Target();
            DynamicContrast contrast(bed.device);
            const DynamicContrastSettings settings{.table = {.maker = maker}};
            const auto show = [&] {
                EXPECT_EQ(contrast.Process(*target, *dull, WholeRect(*dull), settings), Status::Ok);
                return bed.CurveOf(*target, *dull);
            };
            auto curve = show();
            EXPECT_EQ(curve[90], 90);
            EXPECT_EQ(curve[150], 150);
            curve = show();
            EXPECT_GT(curve[150] - curve[90], 64);
            EXPECT_TRUE(std::is_sorted(&curve[90], &curve[151]));
            // Saturation stays or grows.
            EXPECT_LE(bed.At(*target, 1, 0, 0), 108);
            EXPECT_GE(bed.At(*target, 1, 1, 0), 148);
            // Another video doesn't depend on this one.
            contrast.Restart();
            curve = show();
            EXPECT_EQ(curve[150] - curve[90], 60);
        }
}

template <typename Contrast, typename Settings>
void ExpectThatSuitsAfterAJump(const sim::Chip& chip, const Settings& settings) {
    FeatureBed bed(chip);
    const OwnedSurface dull = bed.Dull(90, 150), dark = bed.Dull(30, 60), target = bed.Target();
    const auto show = [&](Contrast& contrast, VideoSurface& picture, bool isRepeated = false) {
        EXPECT_EQ(contrast.Process(*target, picture, WholeRect(picture), settings, isRepeated), Status::Ok);
        return bed.CurveOf(*target, picture);
    };
    Contrast steady(bed.device), jumping(bed.device);
    std::array<int, 256> wanted;
    for (int picture = 0; picture < 3; ++picture) {
        wanted = show(steady, *dull);
        show(jumping, *dark);
    }
    jumping.Jump();
    for (const bool isRepeated : {false, true, false}) {
        const auto curve = show(jumping, *dull, isRepeated);
        EXPECT_NEAR(curve[90], wanted[90], 2);
        EXPECT_NEAR(curve[150], wanted[150], 2);
    }
}

/// A player that seeks while it's paused shows only one picture of the new scene, so its contrast must be
/// right at once.
TEST(DynamicContrast, SuitsAPictureAfterAJumpAtOnce) {
    for (const sim::Chip& chip : kChips)
        for (const Maker maker : {Maker::EqualiserShader, Maker::CpuEqualiser, Maker::CpuCurve}) {
            SCOPED_TRACE(chip.family * 10 + static_cast<int>(maker));
            ExpectThatSuitsAfterAJump<DynamicContrast>(chip,
                                                       DynamicContrastSettings{.table = {.maker = maker}});
        }
    for (const Maker maker : {Maker::CurveKernel, Maker::CpuCurve}) {
        SCOPED_TRACE(testing::Message() << "one picture late, " << static_cast<int>(maker));
        ExpectThatSuitsAfterAJump<CombinedEnhancer>(
            sim::kChip130, CombinedEnhancerSettings{.hasContrast = true, .table = {.maker = maker}});
    }
    for (const bool usesHistogram : {true, false}) {
        SCOPED_TRACE(testing::Message() << "drawn, " << usesHistogram);
        ExpectThatSuitsAfterAJump<HistogramContrast>(
            sim::kChip110, HistogramContrastSettings{
                               .adjustsContrast = true, .usesHistogram = usesHistogram, .hasDither = false});
    }
}

TEST(DynamicContrast, GivesTheSameTableOnGpuAndCpu) {
    for (const Maker other : {Maker::CpuEqualiser, Maker::CpuCurve}) {
        FeatureBed bed(sim::kChip130);
        // Many dark pixels, few bright ones.
        const OwnedSurface picture = bed.Paint(
            [](uint32_t x, uint32_t y) { return int(30 + (x * y) % 97 + (x % 11 == 0 ? y / 2 : 0)); },
            [](uint32_t, uint32_t) {
                return std::pair{128, 128};
            });
        const OwnedSurface flash = bed.Dull(200, 250);
        std::array<std::array<int, 256>, 2> curves;
        for (size_t i = 0; i < curves.size(); ++i) {
            const Maker maker = i == 0                         ? other
                                : other == Maker::CpuEqualiser ? Maker::EqualiserShader
                                                               : Maker::CurveKernel;
            DynamicContrast contrast(bed.device);
            const OwnedSurface target = bed.Target();
            for (const bool isFlash : {false, false, true, false, false})
                EXPECT_EQ(contrast.Process(*target, isFlash ? *flash : *picture, WholeRect(*picture),
                                           {.table = {.maker = maker}}),
                          Status::Ok);
            curves[i] = bed.CurveOf(*target, *picture);
        }
        int moved = 0;
        for (int i = 0; i < 256; ++i) {
            EXPECT_NEAR(curves[0][i], curves[1][i], 1) << i;
            if (curves[0][i] >= 0) moved += std::abs(curves[0][i] - i);
        }
        EXPECT_GT(moved, 200);
    }
}

TEST(DynamicContrast, MakesItsTableInAnyWayAtAnyTime) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface dull = bed.Dull(90, 150), target = bed.Target();
    DynamicContrast contrast(bed.device);
    const auto show = [&](Maker maker) {
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(contrast.Process(*target, *dull, WholeRect(*dull), {.table = {.maker = maker}}),
                      Status::Ok);
        return bed.CurveOf(*target, *dull);
    };
    const auto wanted = show(Maker::CurveKernel);
    show(Maker::EqualiserShader);
    EXPECT_EQ(show(Maker::CurveKernel), wanted);
}

/// Videos may be cropped, and be partly or fully covered by a graphics layer.
TEST(DynamicContrast, FollowsWhatWasShownOfThePictureBefore) {
    constexpr size_t kColumns = 160;
    constexpr float kRows = 96;
    const SurfaceRect corner{0, 0, kColumns, kRows}, top{0, 0, FeatureBed::kWidth, kRows};
    for (const Maker maker : {Maker::EqualiserShader, Maker::CpuEqualiser, Maker::CurveKernel}) {
        FeatureBed bed(sim::kChip130);
        const OwnedSurface dull = bed.Dull(90, 150), barred = bed.Dull(90, 150), target = bed.Target();
        for (uint32_t y = uint32_t(kRows); y < FeatureBed::kHeight; ++y)
            std::ranges::fill(bed.Row(*barred, 0, y), std::byte{16});
        const auto show = [&](VideoSurface& film, const SurfaceRect& before, const SurfaceRect& now,
                              const std::optional<SurfaceRect>& shown) {
            DynamicContrast contrast(bed.device);
            for (const SurfaceRect& area : {before, now})
                EXPECT_EQ(contrast.Process(*target, film, area, {.table = {.maker = maker}}, false, shown),
                          Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            const auto row = bed.Row(*target, 0, 10);
            return std::vector(row.begin(), row.begin() + kColumns);
        };
        const SurfaceRect all = WholeRect(*dull);
        EXPECT_EQ(show(*dull, all, corner, {}), show(*dull, all, all, {})) << int(maker);
        EXPECT_EQ(show(*barred, all, all, top), show(*barred, top, top, {})) << int(maker);
    }
}

TEST(DynamicContrast, MovesLumasFartherTheStrongerItIs) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface dull = bed.Dull(90, 150), target = bed.Target();
    int last = 61;
    for (const float strength : {0.3f, 1.0f, 2.0f}) {
        DynamicContrast contrast(bed.device);
        for (int i = 0; i < 2; ++i)
            contrast.Process(*target, *dull, WholeRect(*dull),
                             {.table = {.equaliser = {.strength = strength}}});
        const auto curve = bed.CurveOf(*target, *dull);
        EXPECT_GT(curve[150] - curve[90], last);
        last = curve[150] - curve[90];
    }
}

TEST(DynamicContrast, DrawsItsCurveOverThePicture) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface dull = bed.Dull(90, 150), target = bed.Target(), marked = bed.Target();
    DynamicContrast contrast(bed.device), drawing(bed.device);
    EXPECT_EQ(contrast.Process(*target, *dull, WholeRect(*dull), {}), Status::Ok);
    EXPECT_EQ(drawing.Process(*marked, *dull, WholeRect(*dull), {.showsCurve = true}), Status::Ok);
    // Half as large on small pictures. Nothing has been measured yet, so the curve is linear.
    for (const uint32_t x : {10u, 64u, 120u}) {
        EXPECT_EQ(bed.At(*marked, 0, x, 128 - x), 255) << x;
        EXPECT_EQ(bed.At(*marked, 0, x, 128 - x + 8), bed.At(*target, 0, x, 128 - x + 8)) << x;
    }
}

TEST(DynamicContrast, KnowsNothingOfOtherPictures) {
    for (const Maker maker : {Maker::EqualiserShader, Maker::CurveKernel, Maker::CpuEqualiser})
        ExpectOwnPicturesOnly(sim::kChip130, [maker](FeatureBed& bed) {
            return [maker, contrast = std::make_unique<DynamicContrast>(bed.device)](VideoSurface& to,
                                                                                     VideoSurface& from) {
                return contrast->Process(to, from, WholeRect(from), {.table = {.maker = maker}});
            };
        });
}

TEST(DynamicContrast, ShowsTheSameOnASecondTarget) {
    for (const Maker maker : {Maker::EqualiserShader, Maker::CurveKernel, Maker::CpuEqualiser})
        ExpectSameOnSecondTarget(sim::kChip130, [maker](FeatureBed& bed) {
            return [maker, contrast = std::make_unique<DynamicContrast>(bed.device)](
                       VideoSurface& to, VideoSurface& from, bool isRepeated) {
                return contrast->Process(to, from, WholeRect(from), {.table = {.maker = maker}}, isRepeated);
            };
        });
}

}  // namespace
}  // namespace mmd::dynamic_contrast_test
