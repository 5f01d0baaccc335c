#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "videoproc/jobs/job_bed.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::restoration_jobs_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

using enum SurfaceFormat;

using RestorationBed = JobBed<PictureBed>;

/// Divides a picture into fields, and joins five of them again. As nothing moves, the frame must be
/// identical, whichever field is shown.
TEST(VideoRestorationJobs, DeinterlaceAStaticVideoWithoutLosingLines) {
    constexpr uint32_t kWidth = 160, kHeight = 96;
    constexpr uint32_t kNoHistory = 8;  // a flag: there are no results of earlier frames
    for (const uint32_t isOdd : {0u, 1u})
        for (const uint32_t isLarge : {0u, 1u}) {
            SCOPED_TRACE(testing::Message() << (isOdd ? "odd" : "even") << " field, "
                                            << (isLarge ? "jobs for large pictures" : "usual jobs"));
            RestorationBed bed(sim::kChip120);
            const OwnedSurface video = bed.MakeNv12(kWidth, kHeight), frame = bed.Make(kWidth, kHeight, NV12),
                               copy = bed.Make(kWidth, kHeight, NV12),
                               motion = bed.Make(kWidth, kHeight, NV12),
                               last = bed.Make(kWidth, kHeight, NV12),
                               history = bed.Make(kWidth, kHeight, NV12), counts = bed.Make(32, 1, XRGB8888);
            std::array<OwnedSurface, 2> fields;  // the even lines, and the odd ones
            for (uint32_t parity = 0; parity < 2; ++parity) {
                fields[parity] = bed.Make(kWidth, kHeight / 2, NV12);
                for (size_t plane = 0; plane < 2; ++plane)
                    for (uint32_t y = 0; y < kHeight / 2 / (plane + 1); ++y)
                        std::ranges::copy(bed.Row(*video, plane, 2 * y + parity).first(kWidth),
                                          bed.Row(*fields[parity], plane, y).begin());
            }
            // Spread the current field to a frame, and weave it with the fields before and after it: first
            // luma, then chroma. The last job counts equal pixels. Jobs for large pictures have the next
            // number.
            VideoSurface *const currentField = fields[isOdd].get(), *const otherField =
                                                                        fields[1 - isOdd].get();
            EXPECT_EQ(bed.Run(jobs::kSpreadField + isLarge, {frame.get(), copy.get(), currentField}, {isOdd}),
                      Status::Ok);
            EXPECT_EQ(bed.Run(jobs::kJoinLumaOfFiveFields + isLarge,
                              {currentField, otherField, currentField, otherField, currentField, copy.get(),
                               motion.get(), frame.get(), last.get(), history.get(), counts.get()},
                              {isOdd | kNoHistory}),
                      Status::Ok);
            EXPECT_EQ(bed.Run(jobs::kJoinChromaOfFields,
                              {frame.get(), motion.get(), currentField, otherField, otherField}, {isOdd}),
                      Status::Ok);
            EXPECT_EQ(bed.Run(jobs::kCompareFields, {counts.get(), currentField, currentField}, {isOdd}),
                      Status::Ok);
            for (size_t plane = 0; plane < 2; ++plane)
                for (uint32_t y = 0; y < kHeight / (plane + 1); ++y)
                    EXPECT_TRUE(std::ranges::equal(bed.Row(*frame, plane, y).first(kWidth),
                                                   bed.Row(*video, plane, y).first(kWidth)))
                        << plane << " " << y;
            uint32_t equalPixels;
            std::memcpy(&equalPixels, bed.Row(*counts, 0, 0).data(), sizeof(equalPixels));
            EXPECT_EQ(equalPixels, kWidth * kHeight / 2);  // all pixels of a field
        }
}

/// Compression artefacts are removed in several steps. The first one downscales luma 2:1. These later ones
/// must keep its size, even if the target is larger.
TEST(VideoRestorationJobs, WriteDownscaledLumaUnscaledToLargerTargets) {
    constexpr uint32_t kWidth = 160, kHeight = 96;
    RestorationBed bed(sim::kChip120);
    const OwnedSurface small = bed.MakeNv12(kWidth, kHeight);
    for (const uint32_t job : {jobs::kJoinSmallLuma, jobs::kSmoothSmallLuma}) {
        SCOPED_TRACE(job);
        const OwnedSurface large = bed.Make(2 * kWidth, 2 * kHeight, NV12);
        const Status status =
            job == jobs::kJoinSmallLuma
                ? bed.Run(job, {large.get(), small.get(), small.get(), small.get()}, std::vector<uint32_t>(7))
                : bed.Run(job, {large.get(), small.get()}, {0, 0});
        EXPECT_EQ(status, Status::Ok);
        EXPECT_EQ(bed.At(*large, 0, 100, 50), bed.At(*small, 0, 100, 50));
        EXPECT_EQ(bed.At(*large, 0, kWidth + 9, 50), 0);
        EXPECT_EQ(bed.At(*large, 0, 100, kHeight + 9), 0);
    }
}

}  // namespace
}  // namespace mmd::restoration_jobs_test
