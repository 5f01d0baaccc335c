#include "videoproc/jobs/job_executor.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <gtest/gtest.h>
#include <set>
#include <utility>
#include <vector>

#include "mmd/composition_records.h"
#include "programs/block_search.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/jobs/command_op_runner.h"
#include "videoproc/jobs/job_bed.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::job_executor_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

using enum SurfaceFormat;

constexpr uint32_t kWidth = 64, kHeight = 32;

struct ColorJobBed : JobBed<PictureBed> {
    using JobBed::JobBed;

    /// Makes a surface whose first plane has only this value, and the other planes `chroma`.
    OwnedSurface PaintAll(SurfaceFormat format, int value, int chroma = 0) {
        OwnedSurface surface = Make(kWidth, kHeight, format);
        for (uint32_t y = 0; y < kHeight; ++y) std::ranges::fill(Row(*surface, 0, y), std::byte(value));
        for (size_t plane = 1; plane < (format == NV12 ? 2u : format == YV12 ? 3u : 1u); ++plane)
            for (uint32_t y = 0; y < kHeight / 2; ++y)
                std::ranges::fill(Row(*surface, plane, y), std::byte(chroma));
        return surface;
    }
    /// A byte from inside a plane.
    int Middle(const OwnedSurface& surface, size_t plane = 0) { return At(*surface, plane, 20, kHeight / 4); }
};

uint32_t Bits(float value) { return std::bit_cast<uint32_t>(value); }

// Further parameters of jobs that convert to RGB, after the rectangles.
constexpr size_t kGamma = 16, kConversion = 17, kWeights = 19;  // indices in the list of parameters
constexpr size_t kLumaWeights = 10;                             // of the job that scales luma only
// Those of jobs that scale by taps.
constexpr size_t kFilter = 8, kIsToRgb = 9;

/// Parameters of a job that begin with the rectangles to read and to write: top, bottom, left, right, and a
/// reserved value for each. Both are the whole surfaces, and all other parameters are 0.
std::vector<uint32_t> WholeRects(size_t count) {
    std::vector<uint32_t> words(count);
    for (const size_t first : {0u, 5u}) {
        words[first + 1] = Bits(kHeight);
        words[first + 3] = Bits(kWidth);
    }
    return words;
}

/// Runs each job with one surface missing or of a format that only the host knows, and with one parameter
/// missing.
TEST(VideoJobExecutor, FailsForMissingSurfacesAndParameters) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        ColorJobBed bed(chip);
        const OwnedSurface surface = bed.PaintAll(NV12, 50, 128);
        constexpr uint32_t kHostsOwnFormat = 50;
        VideoSurface* const hostOnly =
            bed.Create({.width = kWidth, .height = kHeight, .format = kHostsOwnFormat});
        ASSERT_TRUE(hostOnly);
        for (const std::span<const JobRow>* const list : kJobLists)
            for (const JobRow& row : *list) {
                SCOPED_TRACE(testing::Message() << chip.family << ", job " << row.id.Number());
                std::vector<VideoSurface*> surfaces(row.surfaces, surface.get());
                const uint32_t pictures = row.needs.streamWords != 0 ? row.surfaces - 1 : 0;
                std::vector<uint32_t> words(row.words + size_t{pictures} * row.needs.streamWords);
                if (pictures != 0) words[1] = pictures;  // this job is told their number
                const auto run = [&] { return ExecuteJob({bed.device, row.id, surfaces, words}); };
                // Replace each surface, leave out the last one, and leave out the last parameter.
                for (VideoSurface*& replaced : surfaces) {
                    for (VideoSurface* const other : {static_cast<VideoSurface*>(nullptr), hostOnly}) {
                        replaced = other;
                        EXPECT_EQ(run(), Status::Failed);
                    }
                    replaced = surface.get();
                }
                if (!surfaces.empty()) {
                    surfaces.pop_back();
                    EXPECT_EQ(run(), Status::Failed);
                    surfaces.push_back(surface.get());
                }
                if (words.empty()) continue;
                words.pop_back();
                EXPECT_EQ(run(), Status::Failed);
            }
        EXPECT_EQ(bed.Middle(surface), 50) << "a job has drawn all the same";
        // No job has these numbers.
        for (const uint32_t unknown : {0u, 117u, 357u}) EXPECT_EQ(bed.Run(unknown, {}), Status::Failed);
    }
}

TEST(StabilizationSteps, FailForFormatsThatOnlyTheHostKnows) {
    constexpr uint32_t kHostsOwnFormat = 50;
    ColorJobBed bed(sim::kChip110);
    CommandOpRunner runner(bed.device);
    const OwnedSurface picture = bed.PaintAll(NV12, 50, 128);
    VideoSurface* const hostOnly =
        bed.Create({.width = kWidth, .height = kHeight, .format = kHostsOwnFormat});
    const std::vector<uint32_t> words = WholeRects(11);
    // Each step of the video stabiliser, with its number of surfaces. One of these is replaced at a time.
    for (const auto& [step, count] : {std::pair{SteadyingStep::Scale, size_t{2}},
                                      {SteadyingStep::ComparePictures, size_t{3}},
                                      {SteadyingStep::ConvertFrameRate, size_t{2}}})
        for (size_t replaced = 0; replaced < count; ++replaced) {
            std::vector<VideoSurface*> surfaces(count, picture.get());
            surfaces[replaced] = hostOnly;
            EXPECT_EQ(runner.Run(step, surfaces, words.data()), Status::Failed);
        }
    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
}

/// Passes senseless parameters to each job. The simulated GPU reports each access to other memory as a fault.
TEST(VideoJobExecutor, NeverAccessesMemoryOutsideItsSurfaces) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip141, sim::kChip143}) {
        ColorJobBed bed(chip);
        for (const std::span<const JobRow>* const list : kJobLists)
            for (const JobRow& row : *list) {
                if (row.surfaces == JobRow::kAny) continue;
                for (const uint32_t word : {0u, 8u, Bits(8)}) {  // the value of all parameters
                    SCOPED_TRACE(testing::Message()
                                 << chip.family << ", job " << row.id.Number() << ": " << word);
                    const OwnedSurface picture = bed.PaintAll(NV12, 50, 128);
                    const std::vector<VideoSurface*> surfaces(row.surfaces, picture.get());
                    std::vector<uint32_t> words(row.words, word);
                    ExecuteJob({bed.device, row.id, surfaces, words});
                    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
                }
            }
    }
}

/// Passes surfaces of other formats than the jobs expect. The simulated GPU reports each access to other
/// memory as a fault.
TEST(VideoJobExecutor, NeverAccessesMemoryOutsideSurfacesOfAnyFormat) {
    // A width at which rows have no padding, so an access beyond the last one is outside of the surface.
    constexpr uint32_t kFullRows = 256;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip141, sim::kChip143}) {
        ColorJobBed bed(chip);
        for (const SurfaceFormat format : {P010, YUY2, AYUV8888, YV12, R16G16B16A16F}) {
            const OwnedSurface picture = bed.Make(kFullRows, 64, format);
            for (const std::span<const JobRow>* const list : kJobLists)
                for (const JobRow& row : *list) {
                    if (row.surfaces == JobRow::kAny) continue;
                    SCOPED_TRACE(testing::Message() << chip.family << ", job " << row.id.Number() << ", "
                                                    << GetSurfaceFormatName(format));
                    const std::vector<VideoSurface*> surfaces(row.surfaces, picture.get());
                    // Jobs with rectangles work on the upper left part, of 64 x 32 pixels.
                    std::vector<uint32_t> words = WholeRects(std::max<size_t>(row.words, 10));
                    words.resize(row.words);
                    ExecuteJob({bed.device, row.id, surfaces, words});
                    for (const auto& fault : bed.bed.gpu.TakeFaults()) ADD_FAILURE() << fault.detail;
                }
        }
    }
}

/// Tools may pass the same long list of surfaces to several jobs. Some jobs accept that, and others fail.
TEST(VideoJobExecutor, IgnoresExtraSurfacesForSomeJobs) {
    constexpr size_t kReportWords = 1071;  // three for each of 357 programs
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip143}) {
        SCOPED_TRACE(chip.family);
        ColorJobBed bed(chip);
        const OwnedSurface video = bed.PaintAll(NV12, 235, 128), target = bed.PaintAll(NV12, 7),
                           other = bed.PaintAll(NV12, 9);
        // Both rectangles (top, bottom, left and right), the filter, and whether the target is RGB.
        const std::vector<uint32_t> taps{
            0, kHeight, 0, kWidth, 0, kHeight, 0, kWidth, /*4 x 4 taps*/ 44, /*isToRgb=*/0};
        EXPECT_EQ(bed.Run(jobs::kScaleByTaps, {target.get(), video.get(), other.get(), nullptr}, taps),
                  Status::Ok);
        EXPECT_EQ(bed.Middle(target), 235);
        EXPECT_EQ(bed.Middle(other), 9);
        EXPECT_EQ(bed.Run(jobs::kReportPrograms, {target.get()}, std::vector<uint32_t>(kReportWords)),
                  Status::Ok);
        // These jobs refuse a third surface, the last one only on older GPUs.
        EXPECT_EQ(bed.Run(jobs::kNv12ToYuy2, {target.get(), video.get(), other.get()}), Status::Failed);
        EXPECT_EQ(bed.Run(jobs::kOverlayOnNv12, {target.get(), video.get(), other.get()}),
                  chip.family == 143 ? Status::Ok : Status::Failed);
    }
}

TEST(VideoJobExecutor, RunsTheCommonJobsOnEveryGpu) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(chip.family);
        ColorJobBed bed(chip);
        const bool canFill = chip.family < 146;  // newer GPUs lack this program
        const OwnedSurface video = bed.PaintAll(NV12, 235, 128), other = bed.PaintAll(NV12, 0),
                           packed = bed.Make(kWidth, kHeight, YUY2);
        const OwnedSurface rgb = bed.Make(kWidth, kHeight, XRGB8888);

        // Copy the white video, and convert it to YUY2 and back.
        EXPECT_EQ(bed.Run(jobs::kCopy, {other.get(), video.get()}, WholeRects(11)), Status::Ok);
        EXPECT_EQ(bed.Middle(other), 235);
        EXPECT_EQ(bed.Middle(other, /*plane=*/1), 128);

        EXPECT_EQ(bed.Run(jobs::kNv12ToYuy2, {packed.get(), video.get()}), Status::Ok);
        EXPECT_EQ(bed.Middle(packed), 235);
        EXPECT_EQ(bed.Run(jobs::kYuy2ToNv12, {other.get(), packed.get()}), Status::Ok);
        EXPECT_EQ(bed.Middle(other, /*plane=*/1), 128);

        // The job returns the conversion matrix in its parameters.
        std::vector<uint32_t> words = WholeRects(20);
        words[kGamma] = Bits(1);
        words[kWeights] = Bits(1);
        std::array<VideoSurface*, 2> pair{rgb.get(), video.get()};
        EXPECT_EQ(ExecuteJob({bed.device, jobs::kToRgb, pair, words}), Status::Ok);
        EXPECT_EQ(bed.Middle(rgb), 255);
        EXPECT_EQ(std::bit_cast<float>(words[0]), CscMatrix().Rows()[0][0]);

        for (const uint32_t job : {jobs::kScaleByTaps, jobs::kScaleToRgbByTaps22}) {
            // Scale to the upper left quarter: two rectangles in integers, the filter's taps, and whether the
            // target is RGB.
            std::vector<uint32_t> taps{
                0, kHeight, 0, kWidth, 0, kHeight / 2, 0, kWidth / 2, /*4 x 4 taps*/ 44, /*isToRgb=*/0};
            const OwnedSurface target = bed.PaintAll(NV12, 7);
            EXPECT_EQ(bed.Run(job, {target.get(), video.get()}, taps), Status::Ok);
            // The quarter ends with the pixel (31, 15).
            EXPECT_EQ(bed.At(*target, 0, 31, 15), 235);
            EXPECT_EQ(bed.At(*target, 0, 32, 15), 7);
            taps[kIsToRgb] = 1;
            EXPECT_EQ(bed.Run(job, {rgb.get(), video.get()}, taps), Status::Ok);
            // Jobs for a single plane accept only the filter of that plane. Family 125 lacks them.
            if (job == jobs::kScaleToRgbByTaps22 || chip.family == 125) continue;
            for (const auto& [plane, filter] :
                 {std::pair{jobs::kScaleLumaBy88Taps, 88u}, {jobs::kScaleChromaBy44Taps, 44u}}) {
                taps[kFilter] = 132 - filter;  // the filter of the other plane: 44 for 88, and 88 for 44
                EXPECT_EQ(bed.Run(plane, {target.get(), video.get()}, taps), Status::Failed);
                taps[kFilter] = filter;
                EXPECT_EQ(bed.Run(plane, {target.get(), video.get()}, taps), Status::Ok);
            }
            EXPECT_EQ(bed.At(*target, 1, 31, 7), 128);
        }

        EXPECT_EQ(bed.Run(jobs::kFillLuma, {other.get()}, {77}), canFill ? Status::Ok : Status::Failed);
        EXPECT_EQ(bed.Middle(other), canFill ? 77 : 235);
    }
}

/// What the library checks before it runs this job.
JobRow FindRow(uint32_t job) {
    for (const std::span<const JobRow>* const list : kJobLists)
        for (const JobRow& row : *list)
            if (row.id == job) return row;
    return {};
}

/// Otherwise the GPU would read and write after the buffers' end.
TEST(VideoJobExecutor, FailsForBuffersThatAreTooSmall) {
    ColorJobBed bed(sim::kChip120);
    const OwnedSurface video = bed.Make(320, 192, NV12), small = bed.Make(2, 2, XRGB8888);
    constexpr uint32_t kHuge = 0x7FFFFF00;  // the value of all parameters, such as sizes
    for (const uint32_t job :
         {jobs::kMakeColorHistograms, jobs::kLearnSkinColors, jobs::kMakeColorTables, jobs::kFindBlocking,
          jobs::kSmoothLeftBlockEdges, jobs::kSmoothUpperBlockEdges, jobs::kCountLumas, jobs::kApplyLumaTable,
          jobs::kTakeSamples, jobs::kFindMeanPower, jobs::kFindEdges, jobs::kFindMosquitoNoise,
          jobs::kAverageMosquitoNoise, jobs::kScaleByTaps}) {
        SCOPED_TRACE(job);
        // Most of these jobs get a picture as their first surface, and buffers of 2 x 2 values as the others.
        // Three get only buffers, and two get the picture as their second surface.
        const JobRow row = FindRow(job);
        std::vector<VideoSurface*> surfaces(row.surfaces, small.get());
        if (job != jobs::kMakeColorHistograms && job != jobs::kLearnSkinColors &&
            job != jobs::kMakeColorTables)
            surfaces[0] = video.get();
        if (job == jobs::kFindMeanPower) std::swap(surfaces[0], surfaces[1]);
        std::vector<uint32_t> words(row.words, kHuge);
        if (job == jobs::kCountLumas) surfaces = {small.get(), video.get()};
        EXPECT_EQ(ExecuteJob({bed.device, job, surfaces, words}), Status::Failed);
    }
    // These jobs write a value to the first surface for each block, line or pixel of the others.
    struct Case {
        uint32_t job;
        size_t surfaces, words;  ///< how many the job takes
        uint32_t word;           ///< the value of all parameters, such as a width of 320 pixels
    };
    for (const auto& [job, count, wordCount, word] :
         {Case{jobs::kSearchLargeBlocks, 3, 2, 0}, Case{jobs::kMeasureRows, 2, 0, 0},
          Case{jobs::kMeasureColumns, 2, 0, 0}, Case{jobs::kMakeHalfPixels, 2, 0, 0},
          Case{jobs::kRefineVectorsToHalfPixels, 5, 0, 0}, Case{jobs::kPlaceBlocks, 1, 2, 320},
          Case{jobs::kPlaceBlocksByVectors, 2, 4, 320}}) {
        SCOPED_TRACE(job);
        std::vector<VideoSurface*> surfaces(count, video.get());
        surfaces[0] = small.get();
        std::vector<uint32_t> words(wordCount, word);
        EXPECT_EQ(ExecuteJob({bed.device, job, surfaces, words}), Status::Failed);
    }
    // The lower field of a single chroma line is after the end of the surface.
    const OwnedSurface low = bed.Make(2, 2, P010);
    VideoSurface* const picture = low.get();
    EXPECT_EQ(bed.Run(jobs::kDeinterlaceChroma, {picture, picture, picture, picture, picture, picture}, {0}),
              Status::Failed);
    EXPECT_EQ(bed.Run(jobs::kWeaveWithLastField, {picture, picture, picture}, {0}), Status::Failed);
}

/// Makes one surface after the other too small, while all others are large enough.
TEST(VideoJobExecutor, FailsIfASingleSurfaceIsTooSmall) {
    struct Needs {
        uint32_t job;
        std::vector<size_t>
            pictures;              ///< indices of the surfaces that determine how large the others must be
        std::vector<size_t> room;  ///< indices of those that must be large enough
        std::vector<uint32_t> words = {};
    };
    constexpr uint32_t kAcross = 80, kDown = 48;  // blocks of 4 x 4 pixels in a picture
    constexpr uint32_t kStrength = 50;
    // The job, the pictures, the surfaces that are checked, and the parameters. The comment above a row lists
    // the job's surfaces by index, from 0 on.
    const Needs jobs[] = {
        // Target, field before, field, field after, motion map, new map.
        {jobs::kDeinterlaceLuma, {0, 1, 2, 3, 4, 5}, {0, 1, 3, 4}, {0}},
        // Target, field before, field.
        {jobs::kWeaveWithLastField, {0, 1, 2}, {0, 1}, {0}},
        // Target, source, last result.
        {jobs::kDenoiseWithHistory, {1}, {0, 2}, {/*threshold=*/Bits(0.5f)}},
        // Counts, picture.
        {jobs::kCountColors, {1}, {0}},
        // Target, seven pictures, and their weights.
        {jobs::kAverageLumaOfSeven, {0, 1, 2, 3, 4, 5, 6, 7}, {2, 3, 4, 5, 6, 7}},
        {jobs::kAverageSimilarLumaOfSeven, {0, 1, 2, 3, 4, 5, 6, 7}, {2, 3, 4, 5, 6, 7}},
        {jobs::kAverageSimilarChromaOfSeven, {0, 1, 2, 3, 4, 5, 6, 7}, {2, 3, 4, 5, 6, 7}},
        // Frame, copy, field.
        {jobs::kSpreadLargeField, {2}, {0, 1}, {0}},
        // Five fields, copy, motion, frame, last history, new history, counts.
        {jobs::kJoinLargeLumaOfFiveFields, {0, 1, 2, 3, 4}, {1, 2, 3, 4, 5, 6, 7, 8, 9}, {0}},
        // Edges, spread edges, noise, texture, statistics.
        {jobs::kFindMosquitoNoise, {}, {0, 1, 2, 3}, {/*percent=*/100, 0, /*width=*/320, /*height=*/192}},
        // Target of twice the height, source.
        {jobs::kMakeHalfPixels, {1}, {0}},
        // Picture, last result, last picture, vectors, target, and three buffers.
        {jobs::kDenoiseBlocks, {0}, {4}, {0, 0, 0, 0}},
        // Picture, and three maps.
        {jobs::kFindDetails, {0}, {1, 2, 3}},
        // Luma, chroma, two matrices, target's luma, target's chroma.
        {jobs::kChangeGamma, {0}, {1, 5}, {0, 0, 0, 0, /*gamma=*/Bits(1)}},
        // Picture, ranges, steps, downscaled picture.
        {jobs::kFindRinging, {0}, {1, 2, 3}, {kAcross, /*contours=*/50}},
        // Ranges, steps, blurred ranges, weights, limits, curve.
        {jobs::kBlurRingingMaps, {}, {0, 1, 2, 3, 4}, {kAcross, kDown, kAcross, kStrength}},
        // Downscaled picture, its smoothed copy, ranges.
        {jobs::kSmoothQuarter, {}, {0, 1, 2}, {kAcross, kDown, kAcross}},
        // Picture, smoothed copy, target, noise, ranges, weights, limits.
        {jobs::kRemoveRinging, {0}, {1, 4, 5, 6}, {kAcross, kStrength}},
        // Three fields, counts.
        {jobs::kCompareThreeFields, {0}, {1, 2}, {0}},
        // Target, source, last picture, table, two buffers of counts, next picture.
        {jobs::kEnhanceLastPictureByTable, {0, 1}, {6}, {0, 0, /*noise=*/Bits(2)}},
        // Target, seven pictures, and their weights.
        {jobs::kAverageOneLumaOfSeven, {0, 1, 2, 3, 4, 5, 6, 7}, {2, 3, 4, 5, 6, 7}},
        {jobs::kAverageOneChromaOfSeven, {0, 1, 2, 3, 4, 5, 6, 7}, {2, 3, 4, 5, 6, 7}},
    };
    // Each job first runs with surfaces that are large enough, and then with one of 2 x 2 pixels.
    std::set<uint32_t> known;  // each GPU lacks some jobs
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130}) {
        ColorJobBed bed(chip);
        const OwnedSurface picture = bed.Make(320, 192, NV12), large = bed.Make(320, 400, NV12),
                           small = bed.Make(2, 2, NV12);
        for (const Needs& needs : jobs) {
            SCOPED_TRACE(needs.job);
            std::vector<VideoSurface*> surfaces(FindRow(needs.job).surfaces, large.get());
            for (const size_t i : needs.pictures) surfaces[i] = picture.get();
            std::vector<uint32_t> words = needs.words;
            const auto run = [&] { return ExecuteJob({bed.device, needs.job, surfaces, words}); };
            if (run() == Status::Ok) known.insert(needs.job);
            for (const size_t i : needs.room) {
                VideoSurface* const usual = std::exchange(surfaces[i], small.get());
                EXPECT_EQ(run(), Status::Failed) << i;
                surfaces[i] = usual;
            }
        }
        // These parameters ask for more than any surface holds.
        std::vector<VideoSurface*> surfaces(6, large.get());
        std::vector<uint32_t> words(4, 0x7FFFFF00);
        EXPECT_EQ(ExecuteJob({bed.device, jobs::kBlurRingingMaps, surfaces, words}), Status::Failed);
    }
    // Each job must have succeeded on one of the GPUs, or its failures would prove nothing.
    EXPECT_EQ(known.size(), std::size(jobs));
}

/// The chroma of these formats would be missing, or at another offset.
TEST(VideoJobExecutor, FailsForUnsupportedPictureFormats) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        ColorJobBed bed(chip);
        const OwnedSurface video = bed.PaintAll(NV12, 50, 128), deep = bed.Make(kWidth, kHeight, P010),
                           rgb = bed.Make(kWidth, kHeight, XRGB8888),
                           pairs = bed.Make(kWidth, kHeight, R32G32);  // two 32-bit values for each pixel
        // On GPUs with kernels, this job can't read RGB and write ten-bit video.
        if (chip.family == 146) {
            EXPECT_EQ(bed.Run(jobs::kAdjustLuma, {deep.get(), rgb.get()}, {0, Bits(1), 0, Bits(1)}),
                      Status::Failed);
        }
        // The same job succeeds for an RGB target, and fails for one of another format.
        EXPECT_EQ(
            bed.Run(jobs::kToRgbWithOverlay, {rgb.get(), video.get(), rgb.get()}, std::vector<uint32_t>(12)),
            Status::Ok);
        EXPECT_EQ(bed.Run(jobs::kToRgbWithOverlay, {pairs.get(), video.get(), rgb.get()},
                          std::vector<uint32_t>(12)),
                  Status::Failed);
    }
}

/// Jobs that can't draw anything must not count as successful.
TEST(VideoJobExecutor, FailsIfNothingCanBeDrawn) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130}) {
        ColorJobBed bed(chip);
        const OwnedSurface pairs = bed.Make(kWidth, kHeight, R32G32), video = bed.PaintAll(NV12, 235, 128),
                           target = bed.PaintAll(NV12, 7);
        EXPECT_EQ(bed.Run(jobs::kScaleRgbByCubicWeights, {pairs.get(), pairs.get(), pairs.get()}),
                  Status::Failed);
        EXPECT_EQ(bed.Run(jobs::kCopy, {pairs.get(), pairs.get()}, WholeRects(11)), Status::Failed);
        // The edges of both rectangles are reversed.
        const std::vector<uint32_t> turned{
            kHeight, 0, kWidth, 0, kHeight, 0, kWidth, 0, /*8 x 8 taps*/ 88, /*isToRgb=*/0};
        for (const uint32_t job : {jobs::kScaleByTaps, jobs::kScaleLumaBy88Taps})
            EXPECT_EQ(bed.Run(job, {target.get(), video.get()}, turned), Status::Failed) << job;
        EXPECT_EQ(bed.Middle(target), 7);
    }
}

/// Runs the remaining jobs of older GPUs on pictures of a single colour.
TEST(VideoJobExecutor, DrawsConversionsFiltersAndOverlays) {
    ColorJobBed bed(sim::kChip120);
    const OwnedSurface video = bed.PaintAll(NV12, 80, 128), planes = bed.PaintAll(YV12, 80, 128);
    const OwnedSurface target = bed.Make(kWidth, kHeight, NV12), rgb = bed.Make(kWidth, kHeight, XRGB8888);
    const OwnedSurface overlay = bed.PaintAll(AYUV8888, 255), ayuv = bed.Make(kWidth, kHeight, AYUV8888);
    const OwnedSurface weights = bed.Make(64, 4, X32B32G32R32F), packed = bed.Make(kWidth, kHeight, YUY2);

    std::vector<uint32_t> words = WholeRects(20);
    // Scaling by weights: 1 is cubic, 2 fits the ratio, and other numbers are refused.
    words[kLumaWeights] = Bits(1);
    EXPECT_EQ(bed.Run(jobs::kScaleLumaByWeights, {target.get(), video.get(), video.get()}, words),
              Status::Ok);
    EXPECT_EQ(bed.Middle(target), 80);
    words[kLumaWeights] = Bits(3);  // unknown
    EXPECT_EQ(bed.Run(jobs::kScaleLumaByWeights, {target.get(), video.get(), video.get()}, words),
              Status::Failed);
    words[kLumaWeights] = 0;
    words[kConversion] = Bits(1);  // keeps the range
    constexpr float kUnknownWeights = 1.7f;
    for (const float kind : {1.0f, 2.0f, kUnknownWeights}) {
        words[kWeights] = Bits(kind);
        EXPECT_EQ(bed.Run(jobs::kToRgbByWeights, {rgb.get(), video.get(), video.get()}, words),
                  kind == kUnknownWeights ? Status::Failed : Status::Ok);
        EXPECT_NEAR(bed.Middle(rgb), 80, 1);
    }
    // Conversions between RGB, AYUV and planes. BT.601 multiplies luma by 1.164.
    EXPECT_EQ(bed.Run(jobs::kUnscaledToRgb, {rgb.get(), planes.get()}, std::vector(12, Bits(1))), Status::Ok);
    EXPECT_NEAR(bed.Middle(rgb), (80 - 16) * 1.164, 1);
    EXPECT_EQ(bed.Run(jobs::kYv12ToAyuv, {ayuv.get(), planes.get()}), Status::Ok);
    EXPECT_EQ(bed.At(*ayuv, 0, 2, 3), 80);  // luma is the third byte of a pixel
    EXPECT_EQ(bed.Run(jobs::kNv12ToYv12Chroma, {planes.get(), video.get()}), Status::Ok);
    EXPECT_EQ(bed.Middle(planes, /*plane=*/2), 128);

    // Filters that must not change a picture of a single colour.
    EXPECT_EQ(bed.Run(jobs::kBlendWithHistory, {target.get(), video.get(), target.get()}, {Bits(1)}),
              Status::Ok);
    EXPECT_EQ(bed.Middle(target), 80);
    EXPECT_EQ(bed.Run(jobs::kSharpenLuma, {target.get(), video.get()}, {0, 0}), Status::Ok);
    EXPECT_EQ(bed.Run(jobs::kSharpenToYuy2, {packed.get(), video.get()}, {0, 0}), Status::Ok);
    EXPECT_EQ(bed.Middle(packed), 80);
    for (const uint32_t job :
         {jobs::kScaleLumaByPhases, jobs::kScaleChromaByPhases})  // without weights the result is black
        EXPECT_EQ(bed.Run(job, {target.get(), video.get(), weights.get()}), Status::Ok);
    EXPECT_EQ(bed.Middle(target), 0);
    EXPECT_EQ(bed.Middle(target, /*plane=*/1), 0);

    // An opaque white overlay covers the whole video.
    for (const uint32_t job : {jobs::kOldOverlayOnNv12, jobs::kOverlayOnNv12}) {
        EXPECT_EQ(bed.Run(job, {video.get(), overlay.get()}), Status::Ok);
        EXPECT_EQ(bed.Middle(video), 255);
        // Smaller overlays aren't scaled: this one ends at the pixel (16, 8).
        const OwnedSurface below = bed.PaintAll(NV12, 80, 128),
                           small = bed.Make(kWidth / 4, kHeight / 4, AYUV8888);
        for (uint32_t y = 0; y < kHeight / 4; ++y) std::ranges::fill(bed.Row(*small, 0, y), std::byte{255});
        EXPECT_EQ(bed.Run(job, {below.get(), small.get()}), Status::Ok);
        for (const auto& [x, y, shown] : {std::array{15u, 7u, 255u}, {16u, 7u, 80u}, {15u, 8u, 80u}})
            EXPECT_EQ(bed.At(*below, 0, x, y), static_cast<int>(shown)) << job << ": " << x;
        // In the chroma plane, it ends at byte 16 of line 4.
        for (const auto& [x, y, shown] : {std::array{15u, 3u, 255u}, {16u, 3u, 128u}, {15u, 4u, 128u}})
            EXPECT_EQ(bed.At(*below, 1, x, y), static_cast<int>(shown)) << job << ": " << x;
    }
}

/// Scales a picture up and back again, with the cubic filter.
TEST(VideoJobExecutor, ScalesWholeSurfacesWithTheCubicFilter) {
    constexpr uint32_t kLarger = 96, kHigher = 60,
                       kEdge = 6;  // size of the enlarged picture; uncompared edge
    ColorJobBed bed(sim::kChip120);
    const OwnedSurface video = bed.MakeNv12(kWidth, kHeight), larger = bed.Make(kLarger, kHigher, AYUV8888),
                       back = bed.Make(kWidth, kHeight, AYUV8888);
    ASSERT_EQ(bed.Run(jobs::kToAyuvByCubicWeights, {larger.get(), video.get(), video.get()}), Status::Ok);
    ASSERT_EQ(bed.Run(jobs::kScaleRgbByCubicWeights, {back.get(), larger.get(), video.get()}), Status::Ok);
    // Each component must have the wave's value at the pixel's position in the source.
    const auto expectWaves = [&](const VideoSurface& picture, int error) {
        const uint32_t width = picture.GetWidth(), height = picture.GetHeight();
        for (uint32_t y = kEdge; y < height - kEdge; ++y)
            for (uint32_t x = kEdge; x < width - kEdge; ++x)
                for (const int component : {0, 1, 2}) {
                    const float column = (static_cast<float>(x) + 0.5f) * kWidth / static_cast<float>(width);
                    const float row = (static_cast<float>(y) + 0.5f) * kHeight / static_cast<float>(height);
                    // AYUV has V, U and Y in this order.
                    ASSERT_NEAR(bed.At(picture, 0, 4 * x + 2 - static_cast<uint32_t>(component), y),
                                ColorJobBed::WaveAt(component, column - 0.5f, row - 0.5f), error)
                        << x << ' ' << y << ' ' << component;
                }
    };
    expectWaves(*larger, 3);
    expectWaves(*back, 4);
}

/// One job takes chroma from a table, which inverts U here. One makes bright greys bluer, and one does both.
TEST(VideoJobExecutor, ChangesChromaByATableAndByLuma) {
    ColorJobBed bed(sim::kChip120);
    const OwnedSurface table = bed.Make(256, 256, XX88), dark = bed.PaintAll(NV12, 60, 100),
                       white = bed.PaintAll(NV12, 230, 128), target = bed.PaintAll(NV12, 7);
    // The table has the new U and V for each U (rows) and V (columns).
    for (uint32_t u = 0; u < 256; ++u)
        for (uint32_t v = 0; v < 256; ++v) {
            bed.Row(*table, 0, u)[2 * v] = std::byte(255 - u);
            bed.Row(*table, 0, u)[2 * v + 1] = std::byte(v);
        }
    // Returns U and V of the result.
    const auto run = [&](uint32_t job, const OwnedSurface& source) {
        EXPECT_EQ(bed.Run(job, {target.get(), source.get(), table.get()}), Status::Ok);
        return std::array{bed.At(*target, 1, 20, 8), bed.At(*target, 1, 21, 8)};
    };
    // U and V are 100 in the dark picture, and 128 in the white one. The table makes 255 - U of U.
    EXPECT_EQ(run(jobs::kRemapChroma, dark), (std::array{155, 100}));
    EXPECT_EQ(run(jobs::kRemapChroma, white), (std::array{127, 128}));
    EXPECT_EQ(run(jobs::kTintWhites, dark), (std::array{100, 100}));
    EXPECT_EQ(run(jobs::kRemapChromaAndTintWhites, dark), (std::array{155, 100}));
    const auto [u, v] = run(jobs::kTintWhites, white);
    EXPECT_GT(u, 130);
    EXPECT_LT(v, 126);
    EXPECT_EQ(run(jobs::kRemapChromaAndTintWhites, white), (std::array{u - 1, v}));  // 127 instead of 128
    EXPECT_EQ(bed.Middle(target), 7) << "luma has changed, too";
}

TEST(VideoJobExecutor, SharpensByTheStrengthInTheFirstParameter) {
    ColorJobBed bed(sim::kChip120);
    const OwnedSurface edge = bed.PaintAll(NV12, 90), target = bed.PaintAll(NV12, 7);
    // Luma rises from 90 to 200 over four columns.
    for (uint32_t y = 0; y < kHeight; ++y) {
        const std::span<std::byte> row = bed.Row(*edge, 0, y);
        std::ranges::fill(row.subspan(32), std::byte{200});
        std::ranges::copy(std::array{std::byte{97}, std::byte{124}, std::byte{166}, std::byte{193}},
                          &row[30]);
    }
    // The contrast in the middle of the edge, which is 166 - 124 = 42 in the source.
    const auto contrastOfEdge = [&](float strength) {
        EXPECT_EQ(bed.Run(jobs::kOldSharpenLuma, {target.get(), edge.get()}, {Bits(strength)}), Status::Ok);
        EXPECT_EQ(bed.At(*target, 0, 10, 9), 90);
        return bed.At(*target, 0, 32, 9) - bed.At(*target, 0, 31, 9);
    };
    EXPECT_EQ(contrastOfEdge(0), 42);
    EXPECT_GT(contrastOfEdge(4), 42);
}

/// The job must be refused if the GPU lacks its program, instead of running another one.
TEST(VideoJobExecutor, FailsForFiltersThatTheGpuLacks) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        ColorJobBed bed(chip);
        const OwnedSurface video = bed.PaintAll(NV12, 80, 128), target = bed.PaintAll(NV12, 7),
                           ayuv = bed.PaintAll(AYUV8888, 7), rgb = bed.PaintAll(XRGB8888, 7);
        std::vector<uint32_t> words = WholeRects(20);
        words[kLumaWeights] = words[kWeights] = Bits(1);  // cubic
        words[kGamma] = Bits(1);
        // Only the older GPU has the first three filters, and none has the last one.
        const Status wanted = chip.family == 130 ? Status::Ok : Status::Failed;
        EXPECT_EQ(bed.Run(jobs::kToRgbByWeights, {rgb.get(), video.get(), video.get()}, words), wanted);
        EXPECT_EQ(bed.Run(jobs::kScaleLumaByWeights, {target.get(), video.get(), video.get()}, words),
                  wanted);
        EXPECT_EQ(bed.Run(jobs::kScaleRgbByCubicWeights, {rgb.get(), rgb.get(), video.get()}), wanted);
        EXPECT_EQ(bed.Run(jobs::kToAyuvByCubicWeights, {ayuv.get(), video.get(), video.get()}),
                  Status::Failed);
        EXPECT_EQ(bed.Middle(ayuv), 7);
    }
}

TEST(VideoJobExecutor, ComposesAsManyPicturesAsTheParametersSay) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip143}) {
        ColorJobBed bed(chip);
        const OwnedSurface target = bed.Make(kWidth, kHeight, ARGB8888), video = bed.PaintAll(NV12, 235, 128);
        // The parameters are a reserved value, the number of pictures, and a record for each. Both pictures
        // are white, with a gap from 30 to 40.
        constexpr size_t kStreamWords = sizeof(CompositionStream) / sizeof(uint32_t);
        std::vector<uint32_t> words(2 + 2 * kStreamWords);
        words[1] = 2;
        CompositionStream stream{.source = {0, 0, kWidth, kHeight}, .destination = {0, 0, 30, kHeight}};
        std::memcpy(&words[2], &stream, sizeof(stream));
        stream.destination = {40, 0, 1000, kHeight};
        std::memcpy(&words[2 + kStreamWords], &stream, sizeof(stream));
        EXPECT_EQ(bed.Run(jobs::kCompose, {target.get(), video.get(), video.get()}, words), Status::Ok);
        for (const auto& [x, shown] : {std::pair{10u, 255}, {35u, 0}, {50u, 255}})
            EXPECT_EQ(bed.At(*target, 0, 4 * x, 5), shown) << x;
        // The job fails if a picture or a parameter is missing. An extra surface is ignored, and a frame
        // without pictures is allowed.
        EXPECT_EQ(bed.Run(jobs::kCompose, {target.get(), video.get()}, words), Status::Failed);
        EXPECT_EQ(bed.Run(jobs::kCompose, {target.get(), video.get(), video.get(), nullptr}, words),
                  Status::Ok);
        for (const size_t given : {3u, 5u})  // surfaces; the parameters say how many there must be
            EXPECT_EQ(CountJobWords(jobs::kCompose, given, words.data()), words.size());
        words.pop_back();
        EXPECT_EQ(bed.Run(jobs::kCompose, {target.get(), video.get(), video.get()}, words), Status::Failed);
        EXPECT_EQ(bed.Run(jobs::kCompose, {target.get()}, {0, 0}), Status::Ok);
    }
}

/// A picture of 100 x 40 pixels gets 7 x 3 blocks of 16 x 16, the last one at (96, 32). They start with the
/// vector that a smaller picture's block has there, if that is given.
TEST(VideoJobExecutor, CoversThePictureWithMotionSearchBlocks) {
    ColorJobBed bed(sim::kChip120);
    const OwnedSurface blocks = bed.Make(256, 4, XRGB8888), found = bed.Make(256, 4, XRGB8888);
    std::array<programs::BlockVector, 4 * 2> vectors{};
    vectors.back().vector = {6, 2};
    std::memcpy(bed.Row(*found, 0, 0).data(), vectors.data(), sizeof(vectors));

    using Vector = std::array<int32_t, 2>;
    const auto expectLast = [&](const Vector& vector) {
        std::array<programs::BlockPredictor, 7 * 3> placed;
        std::memcpy(placed.data(), bed.Row(*blocks, 0, 0).data(), sizeof(placed));
        EXPECT_EQ(placed.front().place, Vector{});
        EXPECT_EQ(placed.back().place, (Vector{96, 32}));
        EXPECT_EQ(placed.back().vector, vector);
    };
    EXPECT_EQ(bed.Run(jobs::kPlaceBlocks, {blocks.get()}, {/*width=*/100, /*height=*/40}), Status::Ok);
    expectLast({});
    // The smaller picture of 50 x 20 pixels has 4 x 2 blocks.
    EXPECT_EQ(bed.Run(jobs::kPlaceBlocksByVectors, {blocks.get(), found.get()}, {100, 40, 50, 20}),
              Status::Ok);
    expectLast({6, 2});
}

/// The blocks of a motion search begin at the picture's edges, or half a block inside.
TEST(VideoJobExecutor, AlignsMotionSearchBlocksAsRequested) {
    ColorJobBed bed(sim::kChip120);
    const OwnedSurface vectors = bed.Make(1024, 1, XRGB8888), picture = bed.Make(160, 128, NV12);
    // Searches with large blocks (32 x 32 pixels), and returns the centre of the first one.
    const auto middleOfFirst = [&](uint32_t leavesEdges) {
        EXPECT_EQ(bed.Run(jobs::kSearchLargeBlocks, {vectors.get(), picture.get(), picture.get()},
                          {/*level=*/0, leavesEdges}),
                  Status::Ok);
        programs::BlockVector found;
        std::memcpy(&found, bed.Row(*vectors, 0, 0).data(), sizeof(found));
        return found.middle;
    };
    EXPECT_EQ(middleOfFirst(/*leavesEdges=*/0), (std::array{16, 16}));
    EXPECT_EQ(middleOfFirst(/*leavesEdges=*/1), (std::array{32, 32}));

    // At level 2, the picture is downscaled to 40 x 32 pixels, which are three small blocks (16 x 16) wide.
    // So the fourth one begins the second row.
    EXPECT_EQ(bed.Run(jobs::kSearchSmallBlocks, {vectors.get(), picture.get(), picture.get()},
                      {/*level=*/2, /*leavesEdges=*/0}),
              Status::Ok);
    std::array<programs::BlockVector, 4> found;
    std::memcpy(found.data(), bed.Row(*vectors, 0, 0).data(), sizeof(found));
    EXPECT_EQ(found.back().middle, (std::array{8, 24}));
}

/// With the setting `EnableOCLShaders`, this GPU prefers compute kernels to shaders.
TEST(VideoJobExecutor, DeinterlacesByShadersAndByKernels) {
    for (const char* const kernels : {"0", "1"}) {
        ColorJobBed bed(
            sim::HostDescription{.chip = sim::kChip130, .settings = {{"EnableOCLShaders", kernels}}});
        const OwnedSurface video = bed.PaintAll(NV12, 90, 128), still = bed.PaintAll(NV12, 0),
                           motion = bed.PaintAll(NV12, 0), frame = bed.PaintAll(NV12, 0);
        // The target, three fields, the motion map, and the new map.
        std::vector<VideoSurface*> surfaces(6, video.get());
        surfaces[0] = frame.get();
        surfaces[4] = still.get();
        surfaces[5] = motion.get();
        // The parameters are bytes, the lowest first: whether the current field is odd, whether a program for
        // whole frames is wanted, and the answer, whether kernels were used.
        std::array<uint32_t, 1> words{};
        EXPECT_EQ(ExecuteJob({bed.device, jobs::kDeinterlaceLuma, surfaces, words}), Status::Ok);
        EXPECT_EQ(words[0], *kernels == '1' ? 0x10000u : 0u);
        // Both a line of the field and an interpolated one must have the video's luma.
        for (const uint32_t row : {8u, 9u}) EXPECT_EQ(bed.At(*frame, 0, 20, row), 90);
    }
}

/// Converts HDR pictures to SDR in one pass, or with linear light in between.
TEST(VideoJobExecutor, ConvertsHdrToSdrEquallyInOneOrTwoPasses) {
    ColorJobBed bed(sim::kChip130);
    const OwnedSurface picture = bed.Make(kWidth, kHeight, P010),
                       light = bed.Make(kWidth, kHeight, R16G16B16A16F),
                       inSteps = bed.Make(kWidth / 2, kHeight / 2, XRGB8888),
                       atOnce = bed.Make(kWidth / 2, kHeight / 2, XRGB8888);
    // The left half is dark, the right one brighter. Only the upper bytes of the ten-bit samples are set.
    for (uint32_t y = 0; y < kHeight; ++y)
        for (uint32_t x = 0; x < 2 * kWidth; ++x) {
            bed.Row(*picture, 0, y)[x] = std::byte(x % 2 == 0 ? 0 : x < kWidth ? 0x60 : 0x90);
            if (y % 2 == 0) bed.Row(*picture, 1, y / 2)[x] = std::byte(x % 2 == 0 ? 0 : 0x80);
        }
    // HDR metadata: primaries and white (x and y), the highest luminance in nits, and values that aren't
    // known.
    const std::array primaries{0.64f, 0.33f, 0.3f, 0.6f, 0.15f, 0.06f, 0.3127f, 0.329f};
    const auto addMetadata = [&](std::vector<uint32_t>& words, float most) {
        for (const float place : primaries) words.push_back(Bits(place));
        words.insert(words.end(), {Bits(most), 0, 0, 0, 0, 0});
    };
    // In two passes: to linear light, and from there to the display. The first job gets its target first, the
    // others their source. It also gets the rectangles of both as integers: top, bottom, left, right.
    ASSERT_EQ(bed.Run(jobs::kToLinearLight, {light.get(), picture.get()},
                      {0, kHeight, 0, kWidth, 0, kHeight, 0, kWidth, 0, 0, /*curve=*/1, /*factor=*/1}),
              Status::Ok);
    std::vector<uint32_t> words{/*keepsTones=*/0};
    addMetadata(words, 80);    // of the display
    addMetadata(words, 4000);  // of the video
    ASSERT_EQ(bed.Run(jobs::kToneMapLight, {light.get(), inSteps.get()}, words), Status::Ok);

    // In one pass. The parameters are a `JobLightWords`, whose last members point to the colours: whether
    // they are known, matrix, studio range, and transfer function.
    constexpr uint32_t kBt709 = 1, kBt2020 = 3, kSdr = 0, kPq = 1;
    const std::array<uint32_t, 4> bt2020Pq{/*isKnown=*/1, kBt2020, /*isStudio=*/1, kPq},
        bt709Sdr{/*isKnown=*/1, kBt709, /*isStudio=*/0, kSdr};
    constexpr uint32_t kRecordSize = 176;
    words = {kRecordSize, /*fitsColors=*/1, /*curve=*/1, /*keepsTones=*/0};
    addMetadata(words, 80);
    addMetadata(words, 4000);
    // The rectangles as floats (left, top, right, bottom): the whole picture, and a target of half its size.
    for (const uint32_t part : {1u, 2u})
        for (const float corner : {0.0f, 0.0f, float(kWidth / part), float(kHeight / part)})
            words.push_back(Bits(corner));
    for (const auto* const colors : {&bt2020Pq, &bt709Sdr}) {
        const auto address = reinterpret_cast<uintptr_t>(colors);
        words.insert(words.end(), {uint32_t(address), uint32_t(address >> 32)});
    }
    ASSERT_EQ(bed.Run(jobs::kHdrToRgb, {picture.get(), atOnce.get()}, words), Status::Ok);
    // Both ways must show the same, with a dark left half and a brighter right half.
    for (const uint32_t x : {8u, 24u})
        for (uint32_t part = 0; part < 3; ++part)
            EXPECT_NEAR(bed.At(*inSteps, 0, 4 * x + part, 8), bed.At(*atOnce, 0, 4 * x + part, 8), 2) << x;
    EXPECT_GT(bed.At(*atOnce, 0, 4 * 24, 8), bed.At(*atOnce, 0, 4 * 8, 8) + 40);
    EXPECT_GT(bed.At(*atOnce, 0, 4 * 8, 8), 20);
}

TEST(VideoJobExecutor, ReportsWhichProgramsTheGpuHas) {
    // The answer has three values for each job. Those for job 7 and 8 also say which kernel the tool asks
    // for.
    constexpr uint32_t kWords = 3;
    // The first value has a byte for each: whether the GPU has the program at all, computes with it, draws
    // with it, and has that kernel.
    constexpr uint32_t kDraws = 0x010001, kComputes = 0x000101;
    std::vector<uint32_t> words(357 * kWords);
    words[7 * kWords + 2] = 61;   // a kernel that all GPUs have
    words[8 * kWords + 2] = 154;  // a kernel of newer GPUs
    ColorJobBed bed(sim::kChip120);
    EXPECT_EQ(ExecuteJob({bed.device, jobs::kReportPrograms, {}, words}), Status::Ok);
    const auto at = [&](size_t index) { return words[index * kWords]; };
    // There is no job 0. Job 39 draws, and 171 computes on GPUs that have kernels. For the jobs 7 and 8, the
    // first and the last byte say whether the GPU has the kernel.
    EXPECT_EQ(at(0), 0u);
    EXPECT_EQ(at(39), kDraws);
    EXPECT_EQ(words[39 * kWords + 1], 39u);
    EXPECT_EQ(at(171), kDraws) << "older GPUs report kernels as shaders";
    EXPECT_EQ(at(7) >> 24, 1u);
    EXPECT_EQ(at(8) & 0xFF0000FF, 0u);  // this GPU lacks it

    ColorJobBed newer(sim::kChip130);
    EXPECT_EQ(ExecuteJob({newer.device, jobs::kReportPrograms, {}, words}), Status::Ok);
    EXPECT_EQ(at(39), kDraws);
    EXPECT_EQ(at(171), kComputes);
}

}  // namespace
}  // namespace mmd::job_executor_test
