#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/features/enhancement_pipeline.h"

namespace mmd::missing_programs_test {
namespace {

constexpr float kIdentical = 99;  // `Psnr` of equal pictures, in dB

/// All improvements are switched on, on a GPU of each family. Those for which a GPU has no program must count
/// as off.
TEST(VideoEnhancement, SkipsFeaturesForWhichTheGpuHasNoShaders) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(testing::Message() << "GPU " << chip.family);
        const bool hasPrograms = chip.family < 143;  // for any of the improvements
        FeatureBed bed(chip);
        const OwnedSurface picture = bed.MakeLowContrast(90, 150), target = bed.Target();
        const FeatureSettings settings(bed.device);
        const EnhancementChoice choice{
            .adaptation = {.removesBlocks = true, .removesMosquitoNoise = true, .removesFalseContours = true},
            .remapsChroma = true,
            .enhancesColor = true,
            .reducesMosquitoNoise = true,
            .correctsChroma = true,
            .enhancesDetail = true,
            .adjustsContrast = true,
            .removesBlocksFirst = true,
            .removesMosquitoNoiseFirst = true};
        // Each stage tells by `Prepare` whether it can run, and then has to succeed.
        BlitParams blit;
        blit.pictures = {{.surface = picture.get(), .source = WholeRect(*picture)}};
        int active = 0;  // stages that run
        for (const auto& stage : MakeEnhancementStages(bed.device)) {
            if (!stage->Prepare({settings, choice, blit})) continue;
            ++active;
            EXPECT_EQ(stage->Analyze(*picture, WholeRect(*picture)), Status::Ok);
            if (stage->Writes() == EnhancedPlanes::None) continue;
            EXPECT_EQ(stage->Run({*target, *picture, WholeRect(*picture)}), Status::Ok);
        }
        EXPECT_EQ(active > 0, hasPrograms);
        // The pipeline, which runs all stages, must return a picture. Without programs, it's the unchanged
        // one.
        VideoSurface* shown = picture.get();
        EXPECT_EQ(EnhancementPipeline(bed.device).Run(shown, WholeRect(*picture), blit, *target), Status::Ok);
        ASSERT_TRUE(shown);
        constexpr float kSameScene = 20;  // PSNR, in dB, of an enhanced picture
        EXPECT_GE(bed.Psnr(*shown, *picture), hasPrograms ? kSameScene : kIdentical);
    }
}

}  // namespace
}  // namespace mmd::missing_programs_test
