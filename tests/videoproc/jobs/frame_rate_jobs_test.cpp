#include <bit>
#include <cmath>
#include <cstring>
#include <vector>

#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/jobs/job_bed.h"

namespace mmd::frame_rate_jobs_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

struct MotionBed : FeatureBed {
    using FeatureBed::FeatureBed;
    static constexpr uint32_t kBlocks = 16;

    /// Motion vectors, in half pixels.
    using Vector = std::array<int16_t, 2>;

    /// A picture of waves that have moved by so many pixels.
    OwnedSurface Waves(uint32_t right, uint32_t down) {
        return Paint(
            [=](uint32_t x, uint32_t y) {
                const auto wave = [](uint32_t at, float length) {
                    return std::sin(static_cast<float>(at) / length);
                };
                return 128 + static_cast<int>(60 * wave(x + 64 - right, 9) + 50 * wave(y + 64 - down, 7));
            },
            [](uint32_t, uint32_t) {
                return std::pair{128, 128};
            });
    }
    /// A buffer of 32-bit values that are 0.
    OwnedSurface Zeros(uint32_t width, uint32_t height) {
        OwnedSurface memory;
        EXPECT_EQ(
            EnsureSurface(device, memory, width, height, SurfaceFormat::XRGB8888, /*isProtected=*/false),
            Status::Ok);
        return memory;
    }
    /// A buffer with a vector for each block of this size, in pixels.
    OwnedSurface VectorField(uint32_t block) { return Zeros(kWidth / block, kHeight / block); }
    Vector& VectorAt(const OwnedSurface& vectors, uint32_t x, uint32_t y) {
        return reinterpret_cast<Vector*>(Row(*vectors, 0, y).data())[x];
    }
    /// Reads the first value of a buffer.
    float NumberIn(const OwnedSurface& memory) {
        float number = -1;
        std::memcpy(&number, Row(*memory, 0, 0).data(), sizeof(number));
        return number;
    }
    Status Run(uint32_t job, std::initializer_list<const OwnedSurface*> surfaces,
               std::vector<uint32_t> words = {}) {
        std::vector<VideoSurface*> all;
        for (const OwnedSurface* const surface : surfaces) all.push_back(surface->get());
        return ExecuteJob({device, job, all, words});
    }
};

/// The search runs from large to small blocks: 16 x 16, then 8 x 8 pixels. Before each step, the vector of
/// one block is made wrong, and the step must correct it. There are two frame rate converters, so several
/// jobs do the same.
TEST(FrameRateConversionJobs, FindTheMotionVectorsOfBlocks) {
    MotionBed bed(sim::kChip130);
    const OwnedSurface now = bed.Waves(0, 0), next = bed.Waves(5, 3);
    // The vectors and the differences of the blocks that they match: as they are found, filtered, and of
    // smaller blocks.
    const OwnedSurface found = bed.VectorField(16), differences = bed.VectorField(16),
                       smooth = bed.VectorField(16), smoothDifferences = bed.VectorField(16),
                       fine = bed.VectorField(8), fineDifferences = bed.VectorField(8);
    const MotionBed::Vector moved{10, 6}, wrong{-40, 30};  // (5, 3) pixels, and any other vector
    // There are no earlier vectors, most blocks don't move, and the scene hasn't changed: all values are 0.
    const OwnedSurface none = bed.VectorField(16), model = bed.Zeros(4, 1), noChange = bed.Zeros(4, 1);
    // Search among large blocks: without further knowledge, with the vectors of earlier pictures, and with
    // the motion of most blocks.
    ASSERT_EQ(bed.Run(jobs::kSearchBlocks, {&now, &next, &found, &differences}), Status::Ok);
    EXPECT_EQ(bed.VectorAt(found, 9, 5), moved);
    bed.VectorAt(found, 9, 5) = wrong;
    ASSERT_EQ(
        bed.Run(jobs::kSearchBlocksWithHistory,
                {&now, &next, &found, &none, &none, &none, &none, &differences, &noChange}, {/*isAhead=*/1}),
        Status::Ok);
    EXPECT_EQ(bed.VectorAt(found, 9, 5), moved);
    bed.VectorAt(found, 9, 5) = wrong;
    ASSERT_EQ(
        bed.Run(jobs::kSearchBlocksWithModel, {&now, &next, &found, &model, &none, &differences, &noChange},
                {0, /*isAhead=*/1, /*findsHalves=*/1, /*hasVectors=*/0}),
        Status::Ok);
    EXPECT_EQ(bed.VectorAt(found, 9, 5), moved);
    // Replace vectors that differ from all around them.
    for (const uint32_t job : {jobs::kFilterVectors, jobs::kNewerFilterVectors}) {
        SCOPED_TRACE(job);
        bed.VectorAt(found, 9, 5) = wrong;
        ASSERT_EQ(bed.Run(job, {&found, &differences, &smooth, &smoothDifferences}), Status::Ok);
        EXPECT_EQ(bed.VectorAt(smooth, 9, 5), moved);
    }
    // Find the vectors of smaller blocks.
    for (const uint32_t job : {jobs::kRefineVectorsOnce, jobs::kRefineVectors, jobs::kNewerRefineVectors}) {
        SCOPED_TRACE(job);
        bed.VectorAt(fine, 19, 11) = wrong;
        std::vector<uint32_t> words;
        if (job == jobs::kNewerRefineVectors) words = {/*gain=*/1};
        ASSERT_EQ(bed.Run(job, {&now, &next, &smooth, &smoothDifferences, &fine, &fineDifferences}, words),
                  Status::Ok);
        EXPECT_EQ(bed.VectorAt(fine, 19, 11), moved);
    }
}

/// A histogram of all motion vectors shows the motion of most blocks, the model. For the next picture, it is
/// scaled to the smallest picture, with which the search begins.
TEST(FrameRateConversionJobs, FindTheMotionOfMostBlocks) {
    // The histogram counts vectors from -16 to 16 horizontally, and from -8 to 8 vertically.
    constexpr uint32_t kMostAcross = 16, kMostDown = 8, kPitch = 33;
    MotionBed bed(sim::kChip130);
    // The sum is the number of vectors in the histogram. The model, two floats, is the result.
    const OwnedSurface vectors = bed.VectorField(16), histogram = bed.Zeros(33 * 17, 1),
                       sum = bed.Zeros(4, 1), model = bed.Zeros(4, 1);
    const OwnedSurface zeros = bed.Zeros(256, 1), completion = bed.Zeros(4, 1);  // for the kernel's own use
    const OwnedSurface noChange = bed.Zeros(4, 1);  // 0: the scene hasn't changed
    // Four of 20 columns of blocks move by (12, 7), all others by (12, -4).
    for (uint32_t y = 0; y < 12; ++y)
        for (uint32_t x = 0; x < 20; ++x) bed.VectorAt(vectors, x, y) = {12, int16_t(x < 4 ? 7 : -4)};
    const auto readModel = [&] {
        std::array<float, 2> moved;
        std::memcpy(moved.data(), bed.Row(*model, 0, 0).data(), sizeof(moved));
        return moved;
    };
    ASSERT_EQ(bed.Run(jobs::kCountVectors, {&vectors, &histogram, &sum}, {kMostAcross, kMostDown, kPitch}),
              Status::Ok);
    ASSERT_EQ(bed.Run(jobs::kFindMotionModel, {&histogram, &sum, &model, &zeros, &completion},
                      {kMostAcross, kMostDown, kPitch}),
              Status::Ok);
    EXPECT_EQ(readModel(), (std::array{12.0f, -4.0f}));
    // Of three levels (the whole size, a half and a quarter), the smallest one has a quarter of the motion.
    ASSERT_EQ(bed.Run(jobs::kStartMotionModel, {&model, &noChange}, {/*levels=*/3}), Status::Ok);
    EXPECT_EQ(readModel(), (std::array{3.0f, -1.0f}));
}

TEST(FrameRateConversionJobs, FailForBuffersThatAreTooSmall) {
    MotionBed bed(sim::kChip130);
    // `small` has a quarter of the vectors that blocks of 16 x 16 pixels need.
    const OwnedSurface picture = bed.Waves(0, 0), vectors = bed.VectorField(16), small = bed.VectorField(32);
    EXPECT_EQ(bed.Run(jobs::kSearchBlocks, {&picture, &picture, &vectors, &small}), Status::Failed);
    EXPECT_EQ(bed.Run(jobs::kFilterVectors, {&vectors, &vectors, &small, &vectors}), Status::Failed);
    EXPECT_EQ(bed.Run(jobs::kRefineVectors, {&picture, &picture, &small, &small, &vectors, &small}),
              Status::Failed);
    EXPECT_EQ(bed.Run(jobs::kCountZones, {&small, &picture}), Status::Failed);
    EXPECT_EQ(bed.Run(jobs::kCompareZones, {&small, &small, &small, &small, &small}), Status::Failed);
    // A histogram for vectors up to `most` needs a larger buffer. The last parameter is its pitch.
    for (const uint32_t most : {64u, 0x80000000u})
        EXPECT_EQ(bed.Run(jobs::kCountVectors, {&vectors, &small, &small}, {most, most, 129}),
                  Status::Failed);
}

uint32_t Bits(float number) { return std::bit_cast<uint32_t>(number); }

/// The picture moves by (8, 4) pixels, so it must have moved by (4, 2) in the frame between. There are two
/// frame rate converters, and both must show that. Their jobs first convert the motion vectors, then
/// interpolate.
TEST(FrameRateConversionJobs, InterpolateAFrameBetweenTwoPictures) {
    MotionBed bed(sim::kChip130);
    const OwnedSurface older = bed.Waves(0, 0), newer = bed.Waves(8, 4), truth = bed.Waves(4, 2);
    const OwnedSurface backwardVectors = bed.VectorField(8), forwardVectors = bed.VectorField(8);
    // Nothing is static or difficult, and there is no reason to repeat pictures instead (`fallback`): all
    // values are 0.
    const OwnedSurface still = bed.Zeros(bed.kWidth / 8, 96), fallback = bed.Zeros(64, 1),
                       statistics = bed.Zeros(64, 1), difficult = bed.VectorField(8);
    // (8, 4) pixels, back and forth, in half pixels.
    for (uint32_t y = 0; y < bed.kHeight / 8; ++y)
        for (uint32_t x = 0; x < bed.kWidth / 8; ++x) {
            bed.VectorAt(backwardVectors, x, y) = {-16, -8};
            bed.VectorAt(forwardVectors, x, y) = {16, 8};
        }
    const OwnedSurface forward = bed.VectorField(8), backward = bed.VectorField(8), between = bed.Target();
    // Converted vectors count 1/128 pixels: -1024 is -8 pixels.
    const auto expectTruth = [&](uint32_t job) {
        SCOPED_TRACE(job);
        EXPECT_EQ(bed.VectorAt(forward, 3, 3), (MotionBed::Vector{-1024, -512}));
        for (uint32_t x = 20; x < 300; x += 7)
            EXPECT_NEAR(bed.At(*between, 0, x, 90), bed.At(*truth, 0, x, 90), 3) << x;
    };
    ASSERT_EQ(bed.Run(jobs::kShiftVectors, {&backwardVectors, &forwardVectors, &forward, &backward},
                      {/*shift=*/7, /*density=*/Bits(2)}),
              Status::Ok);
    ASSERT_EQ(
        bed.Run(
            jobs::kInterpolate,
            {&older, &newer, &forward, &backward, &forward, &backward, &still, &still, &between, &fallback},
            {/*hasHistory=*/1, /*usesStill=*/1, /*usesHidden=*/0, 0, /*block=*/8, /*share=*/Bits(0.5f)}),
        Status::Ok);
    expectTruth(jobs::kInterpolate);
    bed.VectorAt(forward, 3, 3) = {};
    ASSERT_EQ(
        bed.Run(jobs::kNewerShiftVectors,
                {&backwardVectors, &forwardVectors, &forward, &backward, &statistics, &fallback, &difficult},
                {/*shift=*/6, /*judgesBlocks=*/0}),
        Status::Ok);
    for (const uint32_t judgesBlocks : {0u, 1u}) {
        const OwnedSurface result = bed.MakeLowContrast(0, 0);
        ASSERT_EQ(bed.Run(jobs::kNewerInterpolate,
                          {&older, &newer, &result, &still, &backward, &forward, &backward, &forward,
                           &fallback, &difficult},
                          {/*block=*/8, /*hasHistory=*/1, /*usesStill=*/1, judgesBlocks,
                           /*share=*/Bits(0.5f), /*drawsMarks=*/0}),
                  Status::Ok);
        EXPECT_NEAR(bed.At(*result, 0, 150, 90), bed.At(*truth, 0, 150, 90), 3);
    }
}

/// Pixels count as static (255) once they have stayed for several pictures.
TEST(FrameRateConversionJobs, DetectStaticPixels) {
    MotionBed bed(sim::kChip130);
    const OwnedSurface still = bed.Waves(0, 0), moved = bed.Waves(9, 9), vectors = bed.VectorField(8),
                       nothing = bed.Zeros(64, 1);
    for (const uint32_t job : {jobs::kFindStaticPixels, jobs::kNewerFindStaticPixels}) {
        SCOPED_TRACE(job);
        const OwnedSurface history = bed.MakeLowContrast(0, 0), parts = bed.MakeLowContrast(0, 0),
                           merged = bed.MakeLowContrast(0, 0);
        // Compares a picture with the first one, and returns the result for a pixel.
        const auto show = [&](const OwnedSurface& picture) {
            EXPECT_EQ(job == jobs::kFindStaticPixels
                          ? bed.Run(job, {&still, &picture, &parts, &history})
                          : bed.Run(job, {&still, &picture, &vectors, &vectors, &history, &parts},
                                    {/*shrunk=*/Bits(2), /*block=*/8}),
                      Status::Ok);
            return bed.At(*parts, 0, 100, 100);
        };
        for (int i = 0; i < 4; ++i) show(still);  // until the pixels have stayed for long enough
        EXPECT_EQ(show(still), 255);
        // The next job merges the results for two pictures. Static pixels must stay static.
        EXPECT_EQ(
            bed.Run(jobs::kMergeStaticMasks, {&still, &still, &vectors, &vectors, &parts, &merged, &nothing},
                    {/*pixel=*/2, /*share=*/Bits(0.5f), /*block=*/8}),
            Status::Ok);
        EXPECT_EQ(bed.At(*merged, 0, 100, 100), 255);
        EXPECT_EQ(show(moved), 0);
    }
}

/// The result is 1 if the interpolation has to be turned off. As pictures are shown one pair later than they
/// are compared, it follows a scene change (1) with the next call.
TEST(FrameRateConversionJobs, TurnOffInterpolationAtSceneChanges) {
    MotionBed bed(sim::kChip130);
    const OwnedSurface in = bed.VectorField(8), out = bed.VectorField(8), statistics = bed.Zeros(64, 1),
                       spare = bed.Zeros(64, 1), change = bed.Zeros(64, 1), difficult = bed.VectorField(8);
    // Runs the job after a scene change (1) or within a scene (0), and returns its result. All vectors are 0.
    const auto isTurnedOff = [&](uint32_t job, float sceneChange) {
        const OwnedSurface result = bed.Zeros(64, 1);
        std::memcpy(bed.Row(*change, 0, 0).data(), &sceneChange, sizeof(sceneChange));
        EXPECT_EQ(job == jobs::kCorrectVectors
                      ? bed.Run(job,
                                {&in, &in, &out, &out, &in, &in, &in, &spare, &statistics, &spare, &change,
                                 &result},
                                {/*longVector=*/256, /*hidden=*/32, /*shift=*/6, /*unpackShift=*/7,
                                 /*density=*/Bits(2), /*timeDivisor=*/4, /*strength=*/50})
                      : bed.Run(job,
                                {&in, &in, &in, &in, &out, &out, &in, &in, &in, &spare, &statistics, &spare,
                                 &change, &result, &difficult},
                                {/*shift=*/6, /*timeShare=*/25, /*strength=*/50, /*longVector=*/256,
                                 /*hidden=*/32, /*judgesBlocks=*/0}),
                  Status::Ok);
        return bed.At(*result, 0, 0, 0);
    };
    for (const uint32_t job : {jobs::kCorrectVectors, jobs::kNewerCorrectVectors}) {
        SCOPED_TRACE(job);
        EXPECT_EQ(isTurnedOff(job, 1), 0);
        EXPECT_EQ(isTurnedOff(job, 0), 1);  // a call after the scene change
        EXPECT_EQ(isTurnedOff(job, 0), 0);
    }
}

TEST(FrameRateConversionJobs, FailForInvalidParameters) {
    MotionBed bed(sim::kChip130);
    const OwnedSurface picture = bed.Waves(0, 0), vectors = bed.VectorField(8), small = bed.VectorField(16);
    const OwnedSurface *const p = &picture, *const v = &vectors;
    // A shift of 40 bits, a density that isn't a number, and a small buffer.
    EXPECT_EQ(bed.Run(jobs::kShiftVectors, {v, v, v, v}, {/*shift=*/40, /*density=*/Bits(2)}),
              Status::Failed);
    EXPECT_EQ(bed.Run(jobs::kShiftVectors, {v, v, v, v}, {/*shift=*/7, /*density=*/Bits(std::nanf(""))}),
              Status::Failed);
    EXPECT_EQ(bed.Run(jobs::kShiftVectors, {v, v, v, &small}, {/*shift=*/7, /*density=*/Bits(2)}),
              Status::Failed);
    // A time between two pictures that is divided by 0.
    EXPECT_EQ(bed.Run(jobs::kCorrectVectors, {v, v, v, v, v, v, v, v, v, v, v, v},
                      {/*longVector=*/256, /*hidden=*/32, /*shift=*/6, /*unpackShift=*/7,
                       /*density=*/Bits(2), /*timeDivisor=*/0, /*strength=*/50}),
              Status::Failed);
    // Blocks of no pixels.
    EXPECT_EQ(
        bed.Run(jobs::kInterpolate, {p, p, v, v, v, v, v, v, p, v},
                {/*hasHistory=*/1, /*usesStill=*/1, /*usesHidden=*/0, 0, /*block=*/0, /*share=*/Bits(0.5f)}),
        Status::Failed);
    // A buffer with vectors instead of a target.
    EXPECT_EQ(bed.Run(jobs::kNewerInterpolate, {p, p, v, v, v, v, v, v, v, v},
                      {/*block=*/8, /*hasHistory=*/1, /*usesStill=*/1, /*judgesBlocks=*/0,
                       /*share=*/Bits(0.5f), /*drawsMarks=*/0}),
              Status::Failed);
}

TEST(FrameRateConversionJobs, DownscaleLumaTwoToOne) {
    MotionBed bed(sim::kChip130);
    const OwnedSurface picture = bed.MakeLowContrast(90, 90),
                       half = bed.Target(bed.kWidth / 2, bed.kHeight / 2);
    ASSERT_EQ(bed.Run(jobs::kHalveLuma, {&picture, &half}), Status::Ok);
    EXPECT_EQ(bed.At(*half, 0, bed.kWidth / 2 - 1, bed.kHeight / 2 - 1), 90);
}

/// Columns of 100 and 140 become nearly uniform. The job of the older converter gets the target first.
TEST(FrameRateConversionJobs, BlurLuma) {
    MotionBed bed(sim::kChip130);
    const OwnedSurface lines = bed.Paint([](uint32_t x, uint32_t) { return x % 2 == 0 ? 100 : 140; },
                                         [](uint32_t, uint32_t) {
                                             return std::pair{128, 128};
                                         });
    const OwnedSurface older = bed.Target(), newer = bed.Target();
    ASSERT_EQ(bed.Run(jobs::kBlur, {&older, &lines}), Status::Ok);
    ASSERT_EQ(bed.Run(jobs::kNewerBlur, {&lines, &newer}), Status::Ok);
    for (const OwnedSurface* const blurred : {&older, &newer})
        EXPECT_NEAR(bed.At(**blurred, 0, 101, 60), 120, 10);
}

/// Compares the histograms of 3 x 3 zones with those of the picture before. The result is at least 0.5 for a
/// scene change.
TEST(FrameRateConversionJobs, DetectSceneChangesByHistogramsOfZones) {
    MotionBed bed(sim::kChip130);
    const OwnedSurface dark = bed.MakeLowContrast(20, 60), bright = bed.MakeLowContrast(150, 200);
    const OwnedSurface counts = bed.Zeros(9 * 256, 1), before = bed.Zeros(9 * 256, 1),
                       result = bed.Zeros(64, 1);
    // The job compares values with those of the picture before, so two buffers take turns.
    const OwnedSurface values[] = {bed.Zeros(64, 1), bed.Zeros(64, 1)};
    size_t turn = 0;
    const auto show = [&](const OwnedSurface& picture) {
        EXPECT_EQ(bed.Run(jobs::kCountLevelsByZone, {&picture, &counts}, {/*zones=*/3}), Status::Ok);
        turn = 1 - turn;
        EXPECT_EQ(
            bed.Run(jobs::kCompareCountedZones, {&before, &counts, &values[turn], &values[1 - turn], &result},
                    {/*levels=*/256, /*down=*/3, /*across=*/3}),
            Status::Ok);
        return bed.NumberIn(result);
    };
    show(dark);  // the first picture has none before it
    EXPECT_LT(show(dark), 0.5f);
    EXPECT_GE(show(bright), 0.5f);
    // No zones, and more than the buffers have room for.
    for (const uint32_t zones : {0u, 4u, 0x10000u}) {
        EXPECT_EQ(bed.Run(jobs::kCountLevelsByZone, {&dark, &counts}, {zones}), Status::Failed);
        EXPECT_EQ(bed.Run(jobs::kCompareCountedZones, {&before, &counts, &values[0], &values[1], &result},
                          {256, 3, zones}),
                  Status::Failed);
    }
}

/// The result is 1 for a picture that starts another scene than the one before.
TEST(FrameRateConversionJobs, DetectSceneChangesByNineHistograms) {
    MotionBed bed(sim::kChip130);
    const OwnedSurface dark = bed.MakeLowContrast(20, 60), bright = bed.MakeLowContrast(150, 200);
    // 256 counts for each of nine zones.
    const OwnedSurface counts = bed.Zeros(2304, 1), before = bed.Zeros(2304, 1), result = bed.Zeros(3, 1);
    const OwnedSurface summaries[] = {bed.Zeros(3, 1), bed.Zeros(3, 1)};
    size_t turn = 0;
    const auto show = [&](const OwnedSurface& picture) {
        EXPECT_EQ(FillSurface(*counts, 0), Status::Ok);
        EXPECT_EQ(bed.Run(jobs::kCountZones, {&counts, &picture}), Status::Ok);
        turn = 1 - turn;
        EXPECT_EQ(
            bed.Run(jobs::kCompareZones, {&counts, &before, &summaries[turn], &summaries[1 - turn], &result}),
            Status::Ok);
        return bed.NumberIn(result);
    };
    show(dark);  // the first picture has none before it
    EXPECT_EQ(show(dark), 0);
    EXPECT_EQ(show(bright), 1);
}

}  // namespace
}  // namespace mmd::frame_rate_jobs_test
