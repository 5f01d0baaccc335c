#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/jobs/job_executor.h"

namespace mmd::adaptation_jobs_test {
namespace {

using enum SurfaceFormat;

constexpr uint32_t kWidth = 256, kHeight = 64;

struct AdaptationJobBed : FeatureBed {
    using FeatureBed::FeatureBed;

    Status Run(uint32_t job, std::initializer_list<VideoSurface*> surfaces,
               std::vector<uint32_t> words = {}) {
        return ExecuteJob({device, job, std::span(surfaces.begin(), surfaces.size()), words});
    }
};

TEST(AdaptationJobs, SmoothStepsOfChromaButNoStripes) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip141}) {
        AdaptationJobBed bed(chip);
        // U rises in steps, V has stripes.
        const OwnedSurface picture =
            bed.Paint([](uint32_t, uint32_t) { return 0; },
                      [](uint32_t x, uint32_t) {
                          return std::pair{100 + static_cast<int>(x / 16 * 4), x % 4 < 2 ? 20 : 200};
                      },
                      kWidth, kHeight);
        const OwnedSurface target = bed.Target(kWidth, kHeight);
        const OwnedSurface map = bed.Make(64 * 8, 1, XRGB8888), noise = bed.Make(256, 1, XRGB8888);
        ASSERT_EQ(bed.Run(91, {picture.get(), map.get()}), Status::Ok);
        std::vector<uint32_t> words{0, 0, 64, 0, 0, 0, 100};
        ASSERT_EQ(bed.Run(92, {picture.get(), map.get(), noise.get(), target.get()}, words), Status::Ok);
        const auto at = [&](uint32_t pair, uint32_t part) { return bed.At(*target, 1, 2 * pair + part, 9); };
        EXPECT_EQ(at(8, 0), 100);
        EXPECT_EQ(at(15, 0), 102);
        EXPECT_EQ(at(16, 0), 103);
        EXPECT_EQ(at(24, 0), 104);
        for (uint32_t pair = 0; pair < 8; ++pair) EXPECT_EQ(at(pair, 1), pair % 4 < 2 ? 20 : 200);
        for (const uint32_t pitch : {63u, 74u, ~0u}) {  // too short, and beyond the surface
            words[2] = pitch;
            EXPECT_EQ(bed.Run(92, {picture.get(), map.get(), noise.get(), target.get()}, words),
                      Status::Failed);
        }
    }
}

TEST(AdaptationJobs, CopyRowsToMemory) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142}) {
        AdaptationJobBed bed(chip);
        const OwnedSurface picture =
            bed.Paint([](uint32_t x, uint32_t y) { return static_cast<int>((x + 3 * y) % 251); },
                      [](uint32_t, uint32_t) {
                          return std::pair{1, 2};
                      });
        const OwnedSurface copy = bed.Make(picture->GetWidth(), picture->GetHeight(), X8);
        EXPECT_EQ(bed.Run(72, {copy.get(), picture.get()}), Status::Ok);
        bed.device.MainWriter()->SubmitAndTime();
        for (uint32_t y = 0; y < picture->GetHeight(); y += 7)
            EXPECT_TRUE(std::ranges::equal(bed.Row(*copy, 0, y).first(bed.kWidth),
                                           bed.Row(*picture, 0, y).first(bed.kWidth)));
    }
}

}  // namespace
}  // namespace mmd::adaptation_jobs_test
