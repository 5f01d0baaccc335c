#include <bit>
#include <cstring>

#include "gpu/surface_lock.h"
#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/jobs/job_executor.h"

namespace mmd::contrast_jobs_test {
namespace {

using enum SurfaceFormat;

struct ContrastJobBed : FeatureBed {
    using FeatureBed::FeatureBed;

    Status Run(uint32_t job, std::initializer_list<VideoSurface*> surfaces, std::vector<uint32_t> words = {}) {
        return ExecuteJob({device, job, std::span(surfaces.begin(), surfaces.size()), words});
    }
    template <typename T>
    T NumberAt(VideoSurface& surface, size_t index) {
        const SurfaceLock lock(surface);
        T number;
        std::memcpy(&number, &lock.Bytes()[index * sizeof(T)], sizeof(T));
        return number;
    }

    OwnedSurface dull = Dull(90, 150), target = Target();
};

TEST(ContrastJobs, CountMakeATableAndApplyIt) {
    ContrastJobBed bed(sim::kChip130);
    const OwnedSurface counts = bed.Make(256, 1, XRGB8888), spent = bed.Make(256, 1, XRGB8888),
                       table = bed.Make(256, 1, XRGB8888), gain = bed.Make(16, 1, XRGB8888),
                       history = bed.Make(1024, 1, XRGB8888);
    EXPECT_EQ(bed.Run(106, {counts.get(), bed.dull.get()}), Status::Ok);
    EXPECT_EQ(bed.NumberAt<uint32_t>(*counts, 89), 0);
    EXPECT_GT(bed.NumberAt<uint32_t>(*counts, 90), 900);
    const uint32_t pixels = bed.kWidth * bed.kHeight, one = std::bit_cast<uint32_t>(1.0f);
    EXPECT_EQ(bed.Run(109, {counts.get(), table.get(), gain.get(), history.get()}, {pixels, one, one, 0}),
              Status::Ok);
    EXPECT_LT(bed.NumberAt<float>(*table, 95), 94);
    EXPECT_EQ(bed.Run(107, {bed.target.get(), table.get(), bed.dull.get(), counts.get()}), Status::Ok);
    EXPECT_NEAR(bed.CurveOf(*bed.target, *bed.dull)[95], bed.NumberAt<float>(*table, 95), 0.6f);
    EXPECT_EQ(bed.NumberAt<uint32_t>(*counts, 90), 0);

    const uint32_t half = std::bit_cast<uint32_t>(0.5f);
    EXPECT_EQ(bed.Run(108, {bed.dull.get(), bed.target.get()}, {half}), Status::Ok);
    EXPECT_EQ(bed.At(*bed.target, 1, 0, 0), 118);
    EXPECT_EQ(bed.Run(190, {bed.target.get(), bed.dull.get()}), Status::Ok);
    EXPECT_EQ(bed.BytesOf(*bed.target), bed.BytesOf(*bed.dull));
}

TEST(ContrastJobs, DrawWhatComputesElsewhere) {
    ContrastJobBed bed(sim::kChip120);
    const OwnedSurface curve = bed.Make(256, 1, XRGB8888), noise = bed.Make(16, 16, X32B32G32R32F);
    {
        const SurfaceLock lock(*curve);
        for (size_t i = 0; i < 256; ++i) {
            const float inverted = static_cast<float>(255 - i) / 255;
            std::memcpy(&lock.Bytes()[4 * i], &inverted, 4);
        }
    }
    EXPECT_EQ(bed.Run(17, {bed.target.get(), bed.dull.get(), curve.get(), noise.get()}, {0}), Status::Ok);
    EXPECT_EQ(bed.CurveOf(*bed.target, *bed.dull)[100], 155);
    EXPECT_EQ(bed.Run(18, {bed.target.get(), bed.dull.get()}, {std::bit_cast<uint32_t>(2048.0f)}), Status::Ok);
    EXPECT_EQ(bed.At(*bed.target, 1, 1, 0), 148);
    for (const uint32_t job : {19u, 20u})
        EXPECT_EQ(bed.Run(job, {bed.target.get(), bed.dull.get(), curve.get()}, std::vector<uint32_t>(12)),
                  Status::Ok);
    EXPECT_NEAR(bed.At(*bed.target, 1, 1, 0), 108, 2);
}

}  // namespace
}  // namespace mmd::contrast_jobs_test
