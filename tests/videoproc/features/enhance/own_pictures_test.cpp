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

/// Runs a stage that writes only luma.
template <typename Stage, typename... Settings>
void ExpectOfStage(const sim::Chip& chip, const Settings&... settings) {
    ExpectOwnPicturesOnly(chip, [&](FeatureBed& bed) {
        auto stage = std::make_unique<Stage>(bed.device);
        stage->Use(settings...);
        return [stage = std::move(stage)](VideoSurface& to, VideoSurface& from) {
            const Status status = BlitSurface(to, from, WholeRect(from), WholeRect(from));
            return status == Status::Ok ? stage->Run({to, from, WholeRect(from)}) : status;
        };
    });
}

TEST(DetailFeatures, KnowNothingOfOtherPictures) {
    ExpectOfStage<DetailEnhancer>(sim::kChip130,
                                  DetailSettings{.limits = {0.04f, 0.3f, 0.5f, 4}, .hasWideFilter = true});
    ExpectOfStage<MosquitoNoiseReducer>(sim::kChip130, 60u, 40u);
    ExpectOfStage<DrawnDetailEnhancer>(
        sim::kChip110, std::optional(0.5f),
        ArtefactSettings{.removesRinging = true, .removesBlocks = true, .ringing = 0.6f, .blocks = 0.6f});
}

TEST(Denoiser, KnowsNothingOfOtherPictures) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130})
        ExpectOwnPicturesOnly(chip, [](FeatureBed& bed) {
            return [denoiser = std::make_unique<Denoiser>(bed.device)](VideoSurface& to, VideoSurface& from) {
                const SurfaceRect all = WholeRect(from);
                const Status status =
                    denoiser->DenoiseFrame(to, all, from, all, {.isOn = true, .level = 0.64f});
                // the first picture has none to compare with
                return status == Status::NotSupported ? BlitSurface(to, from, all, all) : status;
            };
        });
}

TEST(CombinedEnhancer, KnowsNothingOfOtherPictures) {
    ExpectOwnPicturesOnly(sim::kChip130, [](FeatureBed& bed) {
        return
            [variant = std::make_unique<CombinedEnhancer>(bed.device)](VideoSurface& to, VideoSurface& from) {
                return variant->Process(to, from, WholeRect(from),
                                        {.hasContrast = true,
                                         .noiseLevel = 0.5f,
                                         .detailLevel = 0.5f,
                                         .table = {.maker = ContrastTableSettings::Maker::CurveKernel}});
            };
    });
}

/// Also if pictures are shown twice.
TEST(Features, DoNotWaitForAGpuThatLags) {
    using Show = std::function<Status(VideoSurface & to, VideoSurface & from, bool isRepeated)>;
    FeatureBed bed(sim::kChip130);
    OwnedSurface vectors;
    ASSERT_EQ(EnsureSurface(bed.device, vectors, 4096, 1, SurfaceFormat::XRGB8888, false), Status::Ok);
    BlockDenoiser denoiser(bed.device);
    CombinedEnhancer contrast(bed.device);
    const Show shows[] = {
        [&](VideoSurface& to, VideoSurface& from, bool isRepeated) {
            const BlockMotion motion{*vectors->MainPlane(), FeatureBed::kWidth / 16, *from.MainPlane()};
            return denoiser.Denoise(to, from, FindBlockWeights(0.5f), &motion, isRepeated);
        },
        [&](VideoSurface& to, VideoSurface& from, bool isRepeated) {
            return contrast.Process(
                to, from, WholeRect(from),
                {.hasContrast = true, .table = {.maker = ContrastTableSettings::Maker::CurveKernel}},
                isRepeated);
        }};
    const OwnedSurface picture = bed.Dull(80, 150), target = bed.Target();
    for (const Show& show : shows) {
        for (int i = 0; i < 3; ++i) ASSERT_EQ(show(*target, *picture, false), Status::Ok);
        bed.bed.gpu.Hold();
        const uint64_t first = bed.bed.gpu.Submit({});
        for (int i = 0; i < 6; ++i) ASSERT_EQ(show(*target, *picture, i % 2 == 1), Status::Ok);
        EXPECT_FALSE(bed.bed.gpu.IsDone(first)) << &show - shows;
        bed.device.MainWriter()->SubmitCommitted();
        bed.bed.gpu.Release();
    }
}

}  // namespace
}  // namespace mmd::own_pictures_test
