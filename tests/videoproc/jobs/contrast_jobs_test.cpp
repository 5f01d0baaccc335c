#include <bit>
#include <cstring>

#include "gpu/surface_lock.h"
#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/jobs/job_bed.h"

namespace mmd::contrast_jobs_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

using enum SurfaceFormat;

struct ContrastJobBed : JobBed<FeatureBed> {
    using JobBed::JobBed;

    /// Reads a value from a buffer, by its index.
    template <typename T>
    T NumberAt(VideoSurface& surface, size_t index) {
        const SurfaceLock lock(surface);
        T number;
        std::memcpy(&number, &lock.Bytes()[index * sizeof(T)], sizeof(T));
        return number;
    }

    OwnedSurface dull = MakeLowContrast(90, 150), target = Target();  // `dull` has luma from 90 to 150
};

TEST(ContrastJobs, IncreaseContrastByAHistogram) {
    ContrastJobBed bed(sim::kChip130);
    // Buffers of 32-bit values: a histogram, a table of luma, the gain of chroma, and earlier histograms.
    const OwnedSurface counts = bed.Make(256, 1, XRGB8888), table = bed.Make(256, 1, XRGB8888),
                       gain = bed.Make(16, 1, XRGB8888), history = bed.Make(2052, 1, XRGB8888);
    EXPECT_EQ(bed.Run(jobs::kCountLumas, {counts.get(), bed.dull.get()}), Status::Ok);
    // Luma is from 90 to 150. Each of these 61 values has about 1000 of the 320 x 192 pixels.
    EXPECT_EQ(bed.NumberAt<uint32_t>(*counts, 89), 0);
    EXPECT_GT(bed.NumberAt<uint32_t>(*counts, 90), 900);
    const uint32_t pixels = bed.kWidth * bed.kHeight, one = std::bit_cast<uint32_t>(1.0f);
    EXPECT_EQ(bed.Run(jobs::kMakeContrastTable, {counts.get(), table.get(), gain.get(), history.get()},
                      {pixels, /*strength=*/one, /*displacement=*/one, /*fadesHighlights=*/0}),
              Status::Ok);
    // Values near the lower end of the range get darker.
    EXPECT_LT(bed.NumberAt<float>(*table, 95), 94);
    EXPECT_EQ(bed.Run(jobs::kApplyLumaTable, {bed.target.get(), table.get(), bed.dull.get(), counts.get()}),
              Status::Ok);
    // The picture's luma must follow the table, apart from rounding.
    EXPECT_NEAR(bed.CurveOf(*bed.target, *bed.dull)[95], bed.NumberAt<float>(*table, 95), 0.6f);
    // The job also clears the counts for the next picture.
    EXPECT_EQ(bed.NumberAt<uint32_t>(*counts, 90), 0);

    // Chroma with half its strength: 108 becomes 118. Then a plain copy.
    const uint32_t half = std::bit_cast<uint32_t>(0.5f);
    EXPECT_EQ(bed.Run(jobs::kScaleChromaValues, {bed.dull.get(), bed.target.get()}, {half}), Status::Ok);
    EXPECT_EQ(bed.At(*bed.target, 1, 0, 0), 118);
    EXPECT_EQ(bed.Run(jobs::kCopyByTwoPrograms, {bed.target.get(), bed.dull.get()}), Status::Ok);
    EXPECT_EQ(bed.BytesOf(*bed.target), bed.BytesOf(*bed.dull));
}

/// The curve inverts luma: 100 becomes 255 - 100.
TEST(ContrastJobs, ApplyALumaCurveByShaders) {
    ContrastJobBed bed(sim::kChip120);
    constexpr float kKeepsChroma = 2048;  // the factor that changes nothing
    const OwnedSurface curve = bed.Make(256, 1, XRGB8888), noise = bed.Make(16, 16, X32B32G32R32F);
    {
        const SurfaceLock lock(*curve);
        for (size_t i = 0; i < 256; ++i) {
            const float inverted = static_cast<float>(255 - i) / 255;
            std::memcpy(&lock.Bytes()[4 * i], &inverted, 4);
        }
    }
    EXPECT_EQ(bed.Run(jobs::kApplyLumaCurve, {bed.target.get(), bed.dull.get(), curve.get(), noise.get()},
                      {/*isSigned=*/0}),
              Status::Ok);
    EXPECT_EQ(bed.CurveOf(*bed.target, *bed.dull)[100], 155);
    // Invert it again, without noise, which is optional.
    EXPECT_EQ(
        bed.Run(jobs::kApplyLumaCurve, {bed.dull.get(), bed.target.get(), curve.get()}, {/*isSigned=*/0}),
        Status::Ok);
    EXPECT_EQ(bed.CurveOf(*bed.dull, *bed.target)[155], 100);
    EXPECT_EQ(bed.Run(jobs::kMultiplyChroma, {bed.target.get(), bed.dull.get()},
                      {std::bit_cast<uint32_t>(kKeepsChroma)}),
              Status::Ok);
    EXPECT_EQ(bed.At(*bed.target, 1, 1, 0), 148);
    // The same curve for RGB also inverts chroma: V was 148.
    for (const uint32_t job : {jobs::kApplyRgbCurveToLuma, jobs::kApplyRgbCurveToChroma})
        EXPECT_EQ(bed.Run(job, {bed.target.get(), bed.dull.get(), curve.get()}, std::vector<uint32_t>(12)),
                  Status::Ok);
    EXPECT_NEAR(bed.At(*bed.target, 1, 1, 0), 108, 2);
}

/// A small picture with this luma, and neutral chroma.
OwnedSurface Painted(FeatureBed& bed, int (*luma)(uint32_t x, uint32_t y)) {
    return bed.Paint(
        luma,
        [](uint32_t, uint32_t) {
            return std::pair{128, 128};
        },
        64, 32);
}

TEST(ContrastJobs, MeasureMeanRangeAndStepsOfBlocks) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip141}) {
        ContrastJobBed bed(chip);
        // A flat area, a gradient, and stripes.
        const OwnedSurface source = Painted(bed, [](uint32_t x, uint32_t) {
            return static_cast<int>(x < 16 ? 40 : x < 32 ? 4 * x : x % 2 * 100);
        });
        const OwnedSurface bytes = bed.Make(64, 32, NV12), floats = bed.Make(64, 32, XRGB8888);
        // The jobs write a value for each block of 4 x 4 pixels. Check one of each area: the blocks 1, 5 and
        // 9 begin in the columns 4, 20 (with luma from 80 to 92) and 36.
        const auto expect = [&](uint32_t job, const std::array<int, 3>& wanted) {
            SCOPED_TRACE(job);
            EXPECT_EQ(bed.Run(job, {bytes.get(), source.get()}), Status::Ok);
            for (uint32_t i = 0; i < 3; ++i) EXPECT_EQ(bed.At(*bytes, 0, 1 + 4 * i, 7), wanted[i]) << i;
        };
        expect(jobs::kMeansOfBlocks, {40, 86, 50});
        expect(jobs::kRangesOfBlocks, {0, 12, 100});  // the largest minus the smallest luma
        expect(jobs::kStepsInBlocks, {0, 0, 128});
        // In buffers of floats, means are from 0 to 1. ARGB isn't allowed.
        EXPECT_EQ(bed.Run(jobs::kMeansOfBlocks, {floats.get(), source.get()}), Status::Ok);
        EXPECT_FLOAT_EQ(bed.NumberAt<float>(*floats, 9), 50.0f / 255);
        const OwnedSurface other = bed.Make(64, 32, ARGB8888);
        EXPECT_EQ(bed.Run(jobs::kMeansOfBlocks, {other.get(), source.get()}), Status::Failed);
    }
}

/// The histogram of a picture is added up from those of blocks, and then of groups of blocks. The counts may
/// be in surfaces of two formats, with equal results.
TEST(ContrastJobs, AddUpTheLumaHistogramsOfBlocks) {
    constexpr size_t kCounts = 8;  // surfaces with counts, for four bins each
    for (const SurfaceFormat format : {X32B32G32R32F, XRGB8888}) {
        ContrastJobBed bed(sim::kChip120);
        const OwnedSurface source = bed.Paint([](uint32_t x, uint32_t) { return x < 100 ? 40 : 200; },
                                              [](uint32_t, uint32_t) {
                                                  return std::pair{128, 128};
                                              },
                                              320, 192);
        std::vector<OwnedSurface> surfaces;
        const uint32_t words = format == XRGB8888 ? 4 : 1;  // for each element with counts
        const auto make = [&](uint32_t width, uint32_t height) {
            surfaces.push_back(bed.Make(words * width, height, format));
            return surfaces.back().get();
        };
        // The 320 x 192 pixels are 20 x 24 blocks of 16 x 8, then 5 x 3 groups of 64 x 64, and last 2 x 1
        // parts of up to 256 x 256. The blocks' counts are in two surfaces, the others in eight.
        std::vector<VideoSurface*> blocks{make(20, 24), make(20, 24)}, groups, all;
        for (size_t i = 0; i < kCounts; ++i) groups.push_back(make(5, 3));
        for (size_t i = 0; i < kCounts; ++i) all.push_back(make(2, 1));
        const auto run = [&](uint32_t job, std::vector<VideoSurface*> to,
                             const std::vector<VideoSurface*>& from) {
            to.insert(to.end(), from.begin(), from.end());
            return ExecuteJob({bed.device, job, to, {}});
        };
        ASSERT_EQ(run(jobs::kCountLumasOfBlocks, blocks, {source.get()}), Status::Ok);
        ASSERT_EQ(run(jobs::kAddBlockCounts, groups, blocks), Status::Ok);
        ASSERT_EQ(run(jobs::kAddGroupCounts, all, groups), Status::Ok);
        // Each bin counts eight luma values. Each surface has four bins for each of the picture's two parts.
        const auto count = [&](size_t luma) {
            const size_t bin = luma / 8;
            return bed.NumberAt<uint32_t>(*all[bin / 4], bin % 4) +
                   bed.NumberAt<uint32_t>(*all[bin / 4], 4 + bin % 4);
        };
        EXPECT_EQ(count(40), 100 * 192);
        EXPECT_EQ(count(200), 220 * 192);
    }
}

/// The picture has noise and a bright line. The first parameter has a bit for denoising (1) and one for
/// sharpening (2).
TEST(ContrastJobs, DenoiseAndSharpenOnlyIfRequested) {
    ContrastJobBed bed(sim::kChip130);
    const auto paint = [&](int noise) {
        return bed.Paint(
            [noise](uint32_t x, uint32_t y) {
                return 100 + (x == 30 ? 20 : 0) + ((x * x + 3 * y * y + x * y) % 7 < 3 ? noise : -noise);
            },
            [](uint32_t, uint32_t) {
                return std::pair{128, 128};
            });
    };
    // The job sharpens the last picture (`target`), and denoises the current one for the next call (`next`).
    const OwnedSurface last = paint(/*noise=*/0), now = paint(/*noise=*/3), next = bed.Target(),
                       other = bed.Target();
    const auto run = [&](uint32_t modes) {
        EXPECT_EQ(
            bed.Run(
                jobs::kEnhanceLastPicture,
                {bed.target.get(), now.get(), last.get(), other.get(), other.get(), other.get(), next.get()},
                {modes, /*detail=*/std::bit_cast<uint32_t>(1.0f), /*noise=*/std::bit_cast<uint32_t>(10.0f)}),
            Status::Ok);
        // Whether the bright line (120) has become brighter, and whether there is less noise, by at least 3
        // dB.
        return std::pair{bed.At(*bed.target, 0, 30, 5) > 120,
                         bed.Psnr(*next, *last) > bed.Psnr(*now, *last) + 3};
    };
    EXPECT_EQ(run(0), (std::pair{false, false}));
    EXPECT_EQ(run(1), (std::pair{false, true}));
    EXPECT_EQ(run(2), (std::pair{true, false}));
    EXPECT_EQ(run(7), (std::pair{true, true}));  // with an unknown bit, too
}

/// The denoiser averages a picture with the one before. An object that wasn't there before must not be
/// averaged, whatever threshold a tool passes.
TEST(ContrastJobs, DenoiseWithoutBlurringMovedObjects) {
    ContrastJobBed bed(sim::kChip130);
    const auto paint = [&](int noise, int object) {
        return bed.Paint(
            [=](uint32_t x, uint32_t y) {
                return 60 + ((x * x + 3 * y * y + x * y) % 7 < 3 ? noise : -noise) +
                       (x / 24 == 5 && y / 24 == 2 ? object : 0);
            },
            [](uint32_t, uint32_t) {
                return std::pair{128, 128};
            });
    };
    // The current picture has noise, and a bright object of 24 x 24 pixels.
    const OwnedSurface last = paint(/*noise=*/0, /*object=*/0), now = paint(/*noise=*/6, /*object=*/120),
                       next = bed.Target(), other = bed.Target();
    for (const float threshold : {0.0f, 1.5f, 10.0f}) {
        const uint32_t bits = std::bit_cast<uint32_t>(threshold);
        // Two jobs denoise. The pixel (132, 60) is in the object, so both must leave it unchanged.
        EXPECT_EQ(bed.Run(jobs::kDenoise, {next.get(), now.get(), last.get()}, {bits}), Status::Ok);
        EXPECT_EQ(bed.At(*next, 0, 132, 60), bed.At(*now, 0, 132, 60)) << threshold;
        EXPECT_EQ(bed.Run(jobs::kEnhanceLastPicture,
                          {bed.target.get(), now.get(), last.get(), other.get(), other.get(), other.get(),
                           next.get()},
                          {/*denoises=*/1, /*detail=*/0, bits}),
                  Status::Ok);
        EXPECT_EQ(bed.At(*next, 0, 132, 60), bed.At(*now, 0, 132, 60)) << threshold;
    }
}

TEST(ContrastJobs, FindDotsAndScratchesOfASingleFrame) {
    ContrastJobBed bed(sim::kChip130);
    const OwnedSurface before = Painted(bed, [](uint32_t, uint32_t) { return 50; });
    // A dot, a scratch, and something new that stays.
    const OwnedSurface now = Painted(
        bed, [](uint32_t x, uint32_t y) { return (x == 20 && y == 9) || x == 30 || x > 40 ? 200 : 50; });
    const OwnedSurface next = Painted(bed, [](uint32_t x, uint32_t) { return x > 40 ? 200 : 50; });
    const OwnedSurface alone = bed.Make(64, 32, NV12), moved = bed.Make(64, 32, NV12);
    // The first map has what only this frame shows, the second one what has changed for longer. The
    // parameter's lowest byte leaves out dots, and the next one halves the maps' width.
    const auto run = [&](uint32_t switches) {
        EXPECT_EQ(bed.Run(jobs::kCompareThreeFrames,
                          {alone.get(), moved.get(), before.get(), now.get(), next.get()}, {switches}),
                  Status::Ok);
        // The dot, the scratch and the new area in the first map, then the scratch and the area in the
        // second.
        return std::array{bed.At(*alone, 0, 20, 9), bed.At(*alone, 0, 30, 9), bed.At(*alone, 0, 50, 9),
                          bed.At(*moved, 0, 30, 9), bed.At(*moved, 0, 50, 9)};
    };
    // The new area has changed by 200 - 50.
    EXPECT_EQ(run(0), (std::array{255, 255, 0, 0, 150}));
    EXPECT_EQ(run(1), (std::array{0, 255, 0, 0, 150}));
    EXPECT_EQ(run(0x100)[0], 0);
    EXPECT_EQ(bed.At(*moved, 0, 26, 9), 150);  // the map has every second 32-bit value
}

}  // namespace
}  // namespace mmd::contrast_jobs_test
