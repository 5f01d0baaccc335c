/*
 * Gives tests a short way to run one video job by number on a device that they have set up. The
 * constants name the numbers, and `JobBed` adds `Run` to whatever test bed it derives from, taking
 * over that bed's constructors. The bed must have a `device` member, which goes to `ExecuteJob`
 * together with the number, the surfaces and the parameters. Nothing is checked or stored here, so
 * the returned status is the executor's own.
 */
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <vector>

#include "videoproc/jobs/job_executor.h"

namespace mmd {

/// Numbers of the jobs that tests run: single steps of video processing, which developers' tools can submit.
/// `mmd/video_jobs.h` lists their surfaces and parameters ("words").
namespace jobs {

// The values are the numbers that the executor looks up, so they can't be renumbered to close
// gaps. A gap doesn't mean that a number is free: 171 has no name here, yet the test of
// `kReportPrograms` expects a program for it, while 0, 117 and 357 must be refused. That report is
// also indexed by job number, with three words for each, so the entry of job 39 begins at word
// 117.
inline constexpr uint32_t kDeinterlaceLuma = 1, kDeinterlaceChroma = 3, kBob = 5, kMeansOfBlocks = 6,
                          kRangesOfBlocks = 7, kStepsInBlocks = 8, kCompareThreeFrames = 9,
                          kCountLumasOfBlocks = 14, kAddBlockCounts = 15, kAddGroupCounts = 16,
                          kApplyLumaCurve = 17, kMultiplyChroma = 18, kApplyRgbCurveToLuma = 19,
                          kApplyRgbCurveToChroma = 20, kCopy = 21, kDeinterlaceAlongEdges = 22,
                          kOldOverlayOnNv12 = 25, kOverlayOnNv12 = 26, kOverlayOnYuy2 = 27,
                          kWeaveWithLastField = 28, kRemapChroma = 30, kDenoiseWithHistory = 31,
                          kDenoise = 32, kJoinSmallLuma = 33, kSmoothSmallLuma = 35, kAdjustLuma = 36,
                          kToRgb = 39, kToRgbByWeights = 40, kScaleLumaByWeights = 41, kNv12ToAyuv = 42,
                          kYv12ToAyuv = 43, kFillLuma = 45, kToRgbWithOverlay = 46,
                          kScaleRgbByCubicWeights = 47, kBlendWithHistory = 48, kToAyuvByCubicWeights = 49,
                          kNv12ToYv12Chroma = 50, kNv12ToYuy2 = 51, kOldSharpenLuma = 52, kTintWhites = 53,
                          kRemapChromaAndTintWhites = 54, kCountColors = 55, kMakeColorHistograms = 56,
                          kLearnSkinColors = 57, kMakeColorTables = 60, kUnscaledToRgb = 61,
                          kScaleLumaByPhases = 62, kSharpenLuma = 63, kSharpenToYuy2 = 64,
                          kScaleChromaByPhases = 65, kCopyLumaToMemory = 72, kSearchLargeBlocks = 74,
                          kAverageLumaOfSeven = 78, kAverageSimilarLumaOfSeven = 80,
                          kAverageSimilarChromaOfSeven = 81, kMeasureRows = 82, kMeasureColumns = 83,
                          kSearchSmallBlocks = 85, kFindLumaBanding = 87, kSmoothLumaBanding = 88,
                          kSmoothBandingMap = 90, kFindChromaBanding = 91, kSmoothChromaBanding = 92,
                          kFindBlocking = 93, kSmoothLeftBlockEdges = 96, kSmoothUpperBlockEdges = 97,
                          kSpreadField = 98, kSpreadLargeField = 99, kJoinLumaOfFiveFields = 100,
                          kJoinLargeLumaOfFiveFields = 101, kJoinChromaOfFields = 102, kCompareFields = 103,
                          kYuy2ToNv12 = 104, kCountLumas = 106, kApplyLumaTable = 107,
                          kScaleChromaValues = 108, kMakeContrastTable = 109, kTakeSamples = 112,
                          kFindSpectra = 113, kFindMeanPower = 114, kFindEdges = 115, kSpreadEdges = 116,
                          kFindMosquitoNoise = 118, kAverageMosquitoNoise = 119, kMakeHalfPixels = 120,
                          kRefineVectorsToHalfPixels = 122, kDenoiseBlocks = 131, kPlaceBlocks = 133,
                          kPlaceBlocksByVectors = 134, kHalveLuma = 152, kSearchBlocks = 153,
                          kSearchBlocksWithHistory = 154, kFilterVectors = 155, kRefineVectorsOnce = 156,
                          kRefineVectors = 157, kCountZones = 158, kCompareZones = 159, kBlur = 160,
                          kShiftVectors = 161, kFindStaticPixels = 162, kMergeStaticMasks = 164,
                          kInterpolate = 166, kCorrectVectors = 167, kScaleByTaps = 168,
                          kScaleToRgbByTaps22 = 177, kFindDetails = 178, kChangeGamma = 182,
                          kFindRinging = 183, kBlurRingingMaps = 184, kSmoothQuarter = 185,
                          kRemoveRinging = 186, kCompareThreeFields = 187, kCopyByTwoPrograms = 190,
                          kEnhanceLastPictureByTable = 193, kAverageOneLumaOfSeven = 194,
                          kAverageOneChromaOfSeven = 195, kEnhanceLastPicture = 198, kToneMapLight = 201,
                          kReportPrograms = 202, kCompose = 204, kSearchBlocksWithModel = 329,
                          kNewerFilterVectors = 330, kNewerRefineVectors = 331, kFindMotionModel = 332,
                          kStartMotionModel = 333, kCountVectors = 334, kNewerBlur = 335,
                          kNewerFindStaticPixels = 336, kNewerShiftVectors = 337, kNewerCorrectVectors = 338,
                          kNewerInterpolate = 339, kCompareCountedZones = 340, kCountLevelsByZone = 341,
                          kBobByKernel = 343, kToLinearLight = 348, kHdrToRgb = 351, kScaleLumaBy88Taps = 355,
                          kScaleChromaBy44Taps = 356;

}  // namespace jobs

/// Submits jobs to the library, as tools do.
template <typename Bed>
struct JobBed : Bed {
    using Bed::Bed;

    // The order of `surfaces` is the job's own: `kCopy` takes its target first, but
    // `kToneMapLight` its source. `words` is a copy that ends with the call, so answers that a job
    // writes into its parameters are lost here. Tests that read them, such as the matrix from
    // `kToRgb`, call `ExecuteJob` with their own vector instead.
    Status Run(uint32_t job, std::initializer_list<VideoSurface*> surfaces,
               std::vector<uint32_t> words = {}) {
        // `this->` is needed because `device` belongs to a base that depends on the template
        // parameter. The span only refers to the caller's braced list, which lives until the
        // statement with the call to `Run` ends. With `{target, video}` it covers two pointers,
        // and null ones are passed on as they are.
        return ExecuteJob({this->device, job, std::span(surfaces.begin(), surfaces.size()), words});
    }
};

}  // namespace mmd
