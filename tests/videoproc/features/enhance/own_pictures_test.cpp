#include <functional>

#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/enhance/block_denoiser.h"
#include "videoproc/features/enhance/contrast/combined_enhancer.h"
#include "videoproc/features/enhance/denoiser.h"
#include "videoproc/features/enhance/detail_enhancer.h"
#include "videoproc/features/enhance/drawn_detail_enhancer.h"
#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/features/enhance/mosquito_noise_reducer.h"

namespace mmd::own_pictures_test {
namespace {

// `ExpectReproducibleOutput` plays a video several times: with a GPU that is late, after another video, and
// with targets of other pitches. It fails if the output differs.

/// Does that for a stage that writes only luma. `settings` are passed to its `Use`.
template <typename Stage, typename... Settings>
void ExpectReproducibleStage(const sim::Chip& chip, const Settings&... settings) {
    ExpectReproducibleOutput(chip, [&](FeatureBed& bed) {
        auto stage = std::make_unique<Stage>(bed.device);
        stage->Use(settings...);
        return [stage = std::move(stage)](VideoSurface& to, VideoSurface& from) {
            // Copies chroma, too.
            const Status status = BlitSurface(to, from, WholeRect(from), WholeRect(from));
            return status == Status::Ok ? stage->Run({to, from, WholeRect(from)}) : status;
        };
    });
}

/// The strengths are arbitrary, as output is only compared with output.
TEST(DetailEnhancement, OutputIsIndependentOfGpuDelayAndEarlierVideos) {
    ExpectReproducibleStage<DetailEnhancer>(
        sim::kChip130,
        DetailSettings{.limits = {.zeroCrossing = 0.04f, .edgeStrength = 0.3f, .overshoot = 0.5f, .gain = 4},
                       .hasWideFilter = true});
    constexpr uint32_t kAgainstRinging = 60, kAgainstBanding = 40;  // percent
    ExpectReproducibleStage<MosquitoNoiseReducer>(sim::kChip130, kAgainstRinging, kAgainstBanding);
    ExpectReproducibleStage<DrawnDetailEnhancer>(
        sim::kChip110, /*detail=*/std::optional(0.5f),
        ArtefactSettings{.removesRinging = true, .removesBlocks = true, .ringing = 0.6f, .blocks = 0.6f});
}

TEST(Denoiser, OutputIsIndependentOfGpuDelayAndEarlierVideos) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130})
        ExpectReproducibleOutput(chip, [](FeatureBed& bed) {
            return [denoiser = std::make_unique<Denoiser>(bed.device)](VideoSurface& to, VideoSurface& from) {
                const SurfaceRect all = WholeRect(from);
                const Status status =
                    denoiser->DenoiseFrame(to, all, from, all, {.isOn = true, .level = 0.64f});
                // The first picture has none before it to compare with, and isn't denoised.
                return status == Status::NotSupported ? BlitSurface(to, from, all, all) : status;
            };
        });
}

TEST(CombinedDenoiseSharpenContrast, OutputIsIndependentOfGpuDelayAndEarlierVideos) {
    ExpectReproducibleOutput(sim::kChip130, [](FeatureBed& bed) {
        return [enhancer = std::make_unique<CombinedEnhancer>(bed.device)](VideoSurface& to,
                                                                           VideoSurface& from) {
            return enhancer->Process(to, from, WholeRect(from),
                                     {.hasContrast = true,
                                      .noiseLevel = 0.5f,
                                      .detailLevel = 0.5f,
                                      .table = {.maker = ContrastTableSettings::Maker::CurveKernel}});
        };
    });
}

/// Features read measurements of earlier pictures on the CPU. If they are late, a feature must use older ones
/// instead of waiting, also while it repeats a picture. Otherwise the player would stutter.
TEST(VideoEnhancement, DoesNotWaitForABusyGpu) {
    // Processes a picture. `isRepeated`: it's the last one again.
    using Show = std::function<Status(VideoSurface & to, VideoSurface & from, bool isRepeated)>;
    constexpr uint32_t kVectorDwords = 4096;  // enough for the vectors of all blocks
    constexpr uint32_t kBlockSide = 16;       // in pixels
    FeatureBed bed(sim::kChip130);
    OwnedSurface vectors;  // all zero: no block has moved
    ASSERT_EQ(EnsureSurface(bed.device, vectors, kVectorDwords, 1, SurfaceFormat::XRGB8888, false),
              Status::Ok);
    BlockDenoiser denoiser(bed.device);
    CombinedEnhancer contrast(bed.device);
    const Show shows[] = {
        // The denoiser, and contrast by a histogram.
        [&](VideoSurface& to, VideoSurface& from, bool isRepeated) {
            const BlockMotion motion{*vectors->MainPlane(), FeatureBed::kWidth / kBlockSide,
                                     *from.MainPlane()};
            return denoiser.Denoise(to, from, FindBlockWeights(0.5f), &motion, isRepeated);
        },
        [&](VideoSurface& to, VideoSurface& from, bool isRepeated) {
            return contrast.Process(
                to, from, WholeRect(from),
                {.hasContrast = true, .table = {.maker = ContrastTableSettings::Maker::CurveKernel}},
                isRepeated);
        }};
    const OwnedSurface picture = bed.MakeLowContrast(80, 150), target = bed.Target();
    for (const Show& show : shows) {
        // The GPU measures some pictures, and then stops before the next command.
        for (int i = 0; i < 3; ++i) ASSERT_EQ(show(*target, *picture, /*isRepeated=*/false), Status::Ok);
        bed.bed.gpu.Hold();
        const uint64_t fence = bed.bed.gpu.Submit({});
        // The player goes on, and shows each picture twice.
        for (int i = 0; i < 6; ++i) ASSERT_EQ(show(*target, *picture, /*isRepeated=*/i % 2 == 1), Status::Ok);
        // Waiting for the GPU would have made it run the queued work.
        EXPECT_FALSE(bed.bed.gpu.IsDone(fence)) << (&show == shows ? "denoiser" : "contrast");
        bed.device.MainWriter()->SubmitCommitted();
        bed.bed.gpu.Release();
    }
}

}  // namespace
}  // namespace mmd::own_pictures_test
