#include "videoproc/features/enhance/contrast/combined_enhancer.h"

#include <algorithm>
#include <random>

#include "videoproc/features/enhance/feature_bed.h"

namespace mmd::dynamic_contrast_variant_test {
namespace {

// A single program of newer GPUs denoises, sharpens and adjusts contrast. It shows each picture when the next
// one arrives.

TEST(CombinedDenoiseSharpenContrast, DelaysVideoByOnePictureExceptAfterSeeks) {
    FeatureBed bed(sim::kChip130);
    CombinedEnhancer enhancer(bed.device);
    std::vector<OwnedSurface> video;
    for (const int low : {20, 60, 100}) video.push_back(bed.MakeLowContrast(low, low + 60));
    const OwnedSurface target = bed.Target();
    const auto show = [&](size_t picture) {
        EXPECT_EQ(enhancer.Process(*target, *video[picture], WholeRect(*target), {}), Status::Ok);
        return bed.BytesOf(*target);
    };
    EXPECT_EQ(show(0), bed.BytesOf(*video[0]));  // the first picture is shown twice
    EXPECT_EQ(show(1), bed.BytesOf(*video[0]));
    EXPECT_EQ(show(2), bed.BytesOf(*video[1]));
    // After a seek, the new picture is shown at once. Then the delay begins again.
    for (const size_t picture : {1u, 0u, 2u}) {
        enhancer.Jump();
        EXPECT_EQ(show(picture), bed.BytesOf(*video[picture]));
    }
    EXPECT_EQ(show(0), bed.BytesOf(*video[2]));
}

TEST(CombinedDenoiseSharpenContrast, ShowsTheNewPictureAtOnceIfTheSizeChanges) {
    FeatureBed bed(sim::kChip130);
    CombinedEnhancer enhancer(bed.device);
    const OwnedSurface large = bed.MakeLowContrast(20, 80), target = bed.Target();
    const OwnedSurface small = bed.MakeLowContrast(100, 160, 160, 96), smallTarget = bed.Target(160, 96);
    const SurfaceRect area = WholeRect(*small);
    EXPECT_EQ(enhancer.Process(*target, *large, area, {}), Status::Ok);
    EXPECT_EQ(enhancer.Process(*smallTarget, *small, area, {}), Status::Ok);
    EXPECT_EQ(bed.BytesOf(*smallTarget), bed.BytesOf(*small));
}

TEST(CombinedDenoiseSharpenContrast, ReducesNoiseSharpensAndRaisesContrast) {
    FeatureBed bed(sim::kChip141);
    std::mt19937 random(1);
    std::normal_distribution<float> noise(0, 4);  // its standard deviation, in 8-bit steps
    // A chequerboard of 8 by 8 pixels, 12 steps apart, which gets brighter from left to right by 39 steps.
    const auto clean = [](uint32_t x, uint32_t y) { return 90 + int((x / 8 + y / 8) % 2) * 12 + int(x / 8); };
    const auto grey = [](uint32_t, uint32_t) { return std::pair{128, 128}; };
    const OwnedSurface truth = bed.Paint(clean, grey), target = bed.Target();
    OwnedSurface noisy;
    // Plays eight pictures of the static scene, each with other noise.
    const auto play = [&](const CombinedEnhancerSettings& settings) {
        CombinedEnhancer enhancer(bed.device);
        for (int i = 0; i < 8; ++i) {
            noisy = bed.Paint(
                [&](uint32_t x, uint32_t y) { return clean(x, y) + int(std::lround(noise(random))); }, grey);
            EXPECT_EQ(enhancer.Process(*target, *noisy, WholeRect(*target), settings), Status::Ok);
        }
    };
    // Noise: the PSNR against the clean picture rises by at least 1.5 dB.
    play({.noiseLevel = 0.64f});
    EXPECT_GT(bed.Psnr(*target, *truth), bed.Psnr(*noisy, *truth) + 1.5);

    // Detail: the step between two squares of the picture grows with the level.
    const auto edge = [&] { return bed.At(*target, /*plane=*/0, 8, 4) - bed.At(*target, /*plane=*/0, 7, 4); };
    int last = 0;
    for (const float level : {0.3f, 0.9f}) {
        play({.noiseLevel = 0.64f, .detailLevel = level});
        EXPECT_GT(edge(), last);
        last = edge();
    }
    // Contrast: the left and the right edge, which are 51 steps apart in the scene (53 with its
    // noise), get about 64.
    play({.hasContrast = true, .table = {.maker = ContrastTableSettings::Maker::CurveKernel}});
    EXPECT_GT(bed.At(*target, /*plane=*/0, 316, 4) - bed.At(*target, /*plane=*/0, 4, 4), 57);
}

TEST(CombinedDenoiseSharpenContrast, ReducesNoiseInMovingScenesWithoutGhosting) {
    FeatureBed bed(sim::kChip130);
    CombinedEnhancer enhancer(bed.device);
    std::mt19937 random(1);
    std::normal_distribution<float> noise(0, 4);  // its standard deviation, in 8-bit steps
    const OwnedSurface target = bed.Target();
    std::vector<OwnedSurface> clean, noisy;
    for (uint32_t picture = 0; picture < 10; ++picture) {
        const auto paint = [&](bool isNoisy) {
            return bed.Paint(
                [&](uint32_t x, uint32_t y) {
                    const uint32_t moved = x + 3 * picture;  // by 3 pixels from picture to picture
                    return 90 + int((moved / 8 * 5 + y / 8 * 3) % 7) * 3 +
                           (isNoisy ? int(std::lround(noise(random))) : 0);
                },
                [](uint32_t, uint32_t) {
                    return std::pair{128, 128};
                });
        };
        clean.push_back(paint(false));
        noisy.push_back(paint(true));
        EXPECT_EQ(enhancer.Process(*target, *noisy.back(), WholeRect(*target), {.noiseLevel = 0.64f}),
                  Status::Ok);
    }
    // The output is delayed by one picture, so it shows the last one but one.
    const VideoSurface &truth = *clean[8], &source = *noisy[8];
    EXPECT_GT(bed.Psnr(*target, truth), bed.Psnr(source, truth) + 0.5);  // PSNR in dB
}

TEST(CombinedDenoiseSharpenContrast, ContrastCanBeSwitchedOnDuringPlayback) {
    using Maker = ContrastTableSettings::Maker;
    for (const Maker maker : {Maker::CurveKernel, Maker::CpuCurve}) {
        FeatureBed bed(sim::kChip130);
        CombinedEnhancer enhancer(bed.device);
        const OwnedSurface dull = bed.MakeLowContrast(90, 150), dark = bed.MakeLowContrast(20, 60),
                           target = bed.Target();
        // Processes `picture`, and returns the luma range of the output, which shows `scene`.
        const auto rangeOf = [&](const VideoSurface& scene, VideoSurface& picture, bool hasContrast,
                                 bool isRepeated = false) {
            EXPECT_EQ(enhancer.Process(*target, picture, WholeRect(*target),
                                       {.hasContrast = hasContrast, .table = {.maker = maker}}, isRepeated),
                      Status::Ok);
            const auto curve = bed.CurveOf(*target, scene);
            const auto known = [](int luma) { return luma >= 0; };
            return *std::find_if(curve.rbegin(), curve.rend(), known) - *std::ranges::find_if(curve, known);
        };
        // Without contrast adjustment, the range stays that of the picture, 90 to 150.
        for (int i = 0; i < 2; ++i) EXPECT_EQ(rangeOf(*dull, *dull, /*hasContrast=*/false), 60);
        // A repeated picture isn't measured.
        EXPECT_EQ(rangeOf(*dull, *dull, /*hasContrast=*/true, /*isRepeated=*/true), 60);
        // Luma has to be measured first. By the third picture, the range is larger.
        for (int i = 0; i < 2; ++i) rangeOf(*dull, *dull, /*hasContrast=*/true);
        EXPECT_GT(rangeOf(*dull, *dull, /*hasContrast=*/true), 64);
        // The measurements don't apply to another scene, whose range of 20 to 60 stays at first.
        for (int i = 0; i < 2; ++i) rangeOf(*dark, *dark, /*hasContrast=*/false);
        EXPECT_EQ(rangeOf(*dark, *dark, /*hasContrast=*/true), 40);
    }
}

/// Ten-bit video gets the same contrast curve, in finer steps.
TEST(CombinedDenoiseSharpenContrast, EnhancesTenBitVideoLikeEightBitVideo) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface picture = bed.MakeLowContrast(90, 150), target = bed.Target();
    const OwnedSurface deep = bed.Make(FeatureBed::kWidth, FeatureBed::kHeight, SurfaceFormat::P010),
                       deepTarget = bed.Make(FeatureBed::kWidth, FeatureBed::kHeight, SurfaceFormat::P010);
    // Calls `visit` for each sample of an NV12 or P010 picture.
    const auto forEach = [&](auto visit) {
        for (size_t plane = 0; plane < 2; ++plane)
            for (uint32_t y = 0; y < FeatureBed::kHeight >> plane; ++y)
                for (uint32_t x = 0; x < FeatureBed::kWidth; ++x) visit(plane, y, x);
    };
    forEach([&](size_t plane, uint32_t y, uint32_t x) {
        // 16 bits a sample, with the value in the upper ones.
        bed.Row(*deep, plane, y)[2 * x] = std::byte{};
        bed.Row(*deep, plane, y)[2 * x + 1] = bed.Row(*picture, plane, y)[x];
    });
    const CombinedEnhancerSettings settings{.hasContrast = true,
                                            .noiseLevel = 0.5f,
                                            .detailLevel = 0.5f,
                                            .table = {.maker = ContrastTableSettings::Maker::CpuCurve}};
    CombinedEnhancer eightBit(bed.device), tenBit(bed.device);
    // Output is a picture late, and contrast needs measurements of earlier pictures. With the fourth one, all
    // effects are there.
    for (int i = 0; i < 4; ++i) {
        ASSERT_EQ(eightBit.Process(*target, *picture, WholeRect(*picture), settings), Status::Ok);
        ASSERT_EQ(tenBit.Process(*deepTarget, *deep, WholeRect(*deep), settings), Status::Ok);
    }
    EXPECT_LT(bed.Psnr(*target, *picture), 40);  // PSNR in dB: the video has changed at all
    bed.device.MainWriter()->SubmitCommitted();  // so that `Row` reads finished pictures
    int furthest = 0;                            // the largest difference, in 8-bit steps
    forEach([&](size_t plane, uint32_t y, uint32_t x) {
        const int got = std::to_integer<int>(bed.Row(*deepTarget, plane, y)[2 * x + 1]);
        furthest = std::max(furthest, std::abs(got - std::to_integer<int>(bed.Row(*target, plane, y)[x])));
    });
    EXPECT_LE(furthest, 2);  // each pass rounds
    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
}

}  // namespace
}  // namespace mmd::dynamic_contrast_variant_test
