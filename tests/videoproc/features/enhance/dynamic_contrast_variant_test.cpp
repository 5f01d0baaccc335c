/*
 * Feeds pictures to `DynamicContrastVariant` on simulated chips and reads back what it has drawn.
 * The first two tests use default settings and compare bytes of both planes, so the output must be
 * an exact copy of some input picture, which tells whether it was the present or the previous one.
 * The last test turns on single settings over a still, noisy scene and measures the result.
 */
#include "videoproc/features/enhance/dynamic_contrast_variant.h"

#include <random>

#include "videoproc/features/enhance/feature_bed.h"

namespace mmd::dynamic_contrast_variant_test {
namespace {

TEST(DynamicContrastVariant, ShowsEachPictureOneLate) {
    FeatureBed bed(sim::kChip130);
    DynamicContrastVariant variant(bed.device);
    std::vector<OwnedSurface> film;
    for (const int low : {20, 60, 100}) film.push_back(bed.Dull(low, low + 60));
    const OwnedSurface target = bed.Target();
    const auto show = [&](size_t picture) {
        EXPECT_EQ(variant.Process(*target, *film[picture], WholeRect(*target), {}), Status::Ok);
        return bed.BytesOf(*target);
    };
    EXPECT_EQ(show(0), bed.BytesOf(*film[0]));
    EXPECT_EQ(show(1), bed.BytesOf(*film[0]));
    EXPECT_EQ(show(2), bed.BytesOf(*film[1]));
    // The variant still holds picture 2 here, which the next call would show. After `Invalidate`
    // that call has no predecessor and shows its own picture, as the very first one did.
    variant.Invalidate();
    EXPECT_EQ(show(1), bed.BytesOf(*film[1]));
}

TEST(DynamicContrastVariant, ShowsNothingOfPicturesOfAnotherSize) {
    FeatureBed bed(sim::kChip130);
    DynamicContrastVariant variant(bed.device);
    const OwnedSurface large = bed.Dull(20, 80), target = bed.Target();
    const OwnedSurface small = bed.Dull(100, 160, 160, 96), smallTarget = bed.Target(160, 96);
    // Both calls use the small picture's area, so only the size of the surfaces differs between
    // them.
    const SurfaceRect area = WholeRect(*small);
    EXPECT_EQ(variant.Process(*target, *large, area, {}), Status::Ok);
    EXPECT_EQ(variant.Process(*smallTarget, *small, area, {}), Status::Ok);
    EXPECT_EQ(bed.BytesOf(*smallTarget), bed.BytesOf(*small));
}

TEST(DynamicContrastVariant, CleansSharpensAndStretches) {
    FeatureBed bed(sim::kChip141);
    std::mt19937 random(1);
    std::normal_distribution<float> noise(0, 2);
    // Tiles of 8 x 8 pixels, alternately 12 brighter, on a ramp that rises by 1 per tile. In the
    // top row, x = 7 gives 90 and x = 8 gives 90 + 12 + 1 = 103.
    const auto clean = [](uint32_t x, uint32_t y) { return 90 + int((x / 8 + y / 8) % 2) * 12 + int(x / 8); };
    const auto grey = [](uint32_t, uint32_t) { return std::pair{128, 128}; };
    const OwnedSurface truth = bed.Paint(clean, grey), target = bed.Target();
    OwnedSurface noisy;
    const auto play = [&](const DynamicContrastVariantSettings& settings) {
        // A new instance for each run, so that no history from earlier settings gets in.
        DynamicContrastVariant variant(bed.device);
        for (int i = 0; i < 8; ++i) {
            // Only the noise changes between pictures, so output that lags by one can still be
            // compared with `truth`. `noisy` outlives the loop, as the last picture is measured
            // afterwards.
            noisy = bed.Paint(
                [&](uint32_t x, uint32_t y) { return clean(x, y) + int(std::lround(noise(random))); }, grey);
            EXPECT_EQ(variant.Process(*target, *noisy, WholeRect(*target), settings), Status::Ok);
        }
    };
    play({.noiseLevel = 0.64f});
    EXPECT_GT(bed.Likeness(*target, *truth), bed.Likeness(*noisy, *truth) + 1.5);

    const auto edge = [&] { return bed.At(*target, 0, 8, 4) - bed.At(*target, 0, 7, 4); };
    // The weaker level only has to keep the step positive; the stronger one must then exceed the
    // weaker one's step.
    int last = 0;
    for (const float level : {0.3f, 0.9f}) {
        play({.noiseLevel = 0.64f, .detailLevel = level});
        EXPECT_GT(edge(), last);
        last = edge();
    }
    play({.hasContrast = true, .table = {.maker = ContrastTableSettings::Maker::CurveKernel}});
    EXPECT_GT(bed.At(*target, 0, 316, 4) - bed.At(*target, 0, 4, 4), 49);
}

}  // namespace
}  // namespace mmd::dynamic_contrast_variant_test
