#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "services/bytes.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/enhance/contrast/contrast_passes.h"
#include "videoproc/features/enhance/contrast/histogram_contrast.h"
#include "videoproc/features/enhance/luma_pyramid.h"
#include "videoproc/jobs/job_checks.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/passes/plane_part.h"

// Jobs for contrast. A job is a single step of video processing that developers' tools run by its number, to
// see what one GPU program does. They pass surfaces (`job.Plane(0)` is the first one's luma,
// `job.Plane(0, 1)` its chroma) and words, which are 32-bit arguments.

namespace mmd {
namespace {

/// Returns the first planes of some surfaces, for a pass that takes several.
PassList<const HwSurface*> PlanesOf(const Job& job, size_t first, size_t end) {
    PassList<const HwSurface*> planes;
    for (size_t i = first; i < std::min(end, job.surfaces.size()); ++i) planes.push_back(&job.Plane(i));
    return planes;
}

/// Runs a pass that writes one element, such as the mean, for each 4x4 elements of its sources. It writes the
/// job's first `targets` surfaces, and reads all others. `constant` is an argument of the shader.
Status ReduceBy(const Job& job, const ShaderPass& pass, size_t targets,
                const std::array<float, 4>& constant = {}) {
    constexpr uint32_t kSide = 4;
    const HwSurface &target = job.Plane(0), &source = job.Plane(targets);
    const auto width = static_cast<float>(DivideUp(source.width, kSide)),
               height = static_cast<float>(DivideUp(source.height, kSide));
    // The shader may write larger elements than the plane has: then fewer of them cover the same width.
    const HwFormat drawn = pass.targets[0].format;
    const uint32_t elements = drawn == HwFormat::None ? target.width : target.GetWidthInFormat(drawn);
    const auto constants = FloatConstants({constant});
    return RunPass(
        job.device, pass,
        {.targets = PlanesOf(job, 0, targets),
         .images = PlanesOf(job, targets, job.surfaces.size()),
         .to = {0, 0, width * static_cast<float>(target.width) / static_cast<float>(elements), height},
         .from = {0, 0, kSide * width, kSide * height},
         .constants = constants,
         .step = {{0, 1 / static_cast<float>(source.height)}}});  // from row to row, as these shaders expect
}

/// Runs `ReduceBy` for jobs whose shader needs no constant.
template <const ShaderPass& Pass, size_t Targets>
Status Reduce(const Job& job) {
    return ReduceBy(job, Pass, Targets);
}

/// Counts the lumas of each block. Surfaces: the histograms, in two parts; luma.
Status CountBlocksJob(const Job& job) {
    const HwSurface& luma = job.Plane(2);
    SurfaceRect area = WholeRect(job[2]);
    area.right = std::min(area.right, WholeRect(luma).right);  // in elements, if these hold several pixels
    return CountBlockLumas(job.device, {&job.Plane(0), &job.Plane(1)}, luma, area);
}
/// Adds up histograms of blocks. Surfaces: eight parts of the sums, then the histograms that are added.
Status SumCountsJob(const Job& job) {
    const HwSurface& source = job.Plane(8);
    return SumBlockCounts(job.device,
                          job.id == Shader::JoinBlockCounts ? passes::kCountLumaNext : passes::kCountLumaLast,
                          PlanesOf(job, 0, 8), PlanesOf(job, 8, 16),
                          source.GetWidthInFormat(HwFormat::R32G32B32A32), source.height);
}

/// Finds the mean of each 4x4 lumas: a byte for NV12 targets, a float for RGB ones. Surfaces: means, luma.
Status BlockMeansJob(const Job& job) {
    const SurfaceFormat format = job[0].GetFormat();
    if (format == SurfaceFormat::NV12) return ReduceBy(job, passes::kBlockMeans, 1);
    if (format != SurfaceFormat::XRGB8888) return Status::Failed;
    return ReduceBy(job, passes::kBlockMeanFloats, 1);
}
/// Counts the steps in each 4x4 lumas: neighbours that differ by more than `kLeast`. Surfaces: steps, luma.
Status BlockStepsJob(const Job& job) {
    constexpr float kLeast = 20.0f / 255;
    return ReduceBy(job, passes::kBlockSteps, 1, {kLeast, kLeast, kLeast, kLeast});
}

/// Maps scratches, where the present frame differs from both others by over `kScratch` 8-bit steps, and
/// motion, where these two differ by over `kMotion`. Surfaces: scratches, motion, last, present, next frame.
/// The word has two flags, a byte each: single dots aren't scratches; the maps are half as wide.
Status CompareFramesJob(const Job& job) {
    constexpr float kScratch = 60, kMotion = 20.0f / 255;
    const bool leavesOutDots = (job.words[0] & 0xFF) != 0, isHalf = (job.words[0] >> 8 & 0xFF) != 0;
    const HwSurface& frame = job.Plane(3);
    const auto columns = static_cast<float>(frame.GetWidthInFormat(HwFormat::R8G8B8A8));
    const auto rows = static_cast<float>(frame.height), perWord = static_cast<float>(frame.width) / columns;
    const std::array<float, 4> next{1 / columns, 1 / rows};
    // With `next` as a constant, only scratches that go on in the next element or line count.
    const auto constants = FloatConstants({{kScratch, kScratch, kScratch, kScratch},
                                           leavesOutDots ? next : std::array<float, 4>{},
                                           {kMotion, kMotion, kMotion, kMotion}});
    // Leave out four pixels on each side and two lines below: the shader also reads to the right and below.
    const SurfaceRect area{perWord, 0, perWord * (columns - 1), rows - 2};
    SurfaceRect to = area;  // maps of half the width keep the left margin
    if (isHalf) to.right = perWord * (std::floor(columns / 2) - 1);
    if (to.right <= to.left || to.bottom <= 0 || !HoldsRect(job.Plane(0), to) || !HoldsRect(job.Plane(1), to))
        return Status::Failed;
    return RunPass(job.device, passes::kCompareThreeFrames,
                   {.targets = {&job.Plane(0), &job.Plane(1)},
                    .images = {&job.Plane(2), &frame, &job.Plane(4)},
                    .to = to,
                    .from = area,
                    .constants = constants,
                    .step = next});
}

/// Runs a pass on its whole source, unscaled. Fails if the target is smaller.
Status DrawContrast(const Job& job, const ShaderPass& pass, PassWork work) {
    work.to = work.from = WholeRect(*work.images[pass.sourceImage]);
    return HoldsRect(*work.targets[0], work.to) ? RunPass(job.device, pass, work) : Status::Failed;
}

/// Changes luma by a curve. Surfaces: target, source, curve and, optionally, dither to hide its steps. The
/// word turns dithering on, but not without that surface, as the shader would read an unbound image.
Status ApplyCurve(const Job& job) {
    const size_t count = job.surfaces.size();
    if (count == 3)
        return DrawContrast(job, passes::kApplyCurve,
                            {.targets = {&job.Plane(0)},
                             .images = {&job.Plane(1), &job.Plane(2)},
                             .constants = FloatConstants({{}})});
    if (count != 4) return Status::Failed;
    const HwSurface& noise = job.Plane(3);
    const auto columns = static_cast<float>(noise.GetWidthInFormat(HwFormat::R32G32B32A32F));
    const auto constants =
        FloatConstants({{columns, static_cast<float>(noise.height), job.words[0] != 0 ? 1.0f : 0.0f}});
    return DrawContrast(job, passes::kApplyCurveWithDither,
                        {.targets = {&job.Plane(0)},
                         .images = {&job.Plane(1), &job.Plane(2), &noise},
                         .constants = constants});
}

/// Scales chroma by the word: 2048 keeps colours as they are. Surfaces: target, source.
Status ApplyChromaGain(const Job& job) {
    const HwSurface& chroma = job.Plane(1, 1);
    return DrawWithChromaGain(job.Plane(0, 1), chroma, WholeRect(chroma), job.Number(0));
}

/// Returns the matrix with which `ApplyRgbCurve` converts video to RGB.
CscMatrix CurveMatrix(const Job& job) {
    return {job.device, ColorConversion::Bt709ToStudioRgb, {.usesUserColors = true}};
}
/// Writes that matrix to the job's 12 words, as an answer to the tool.
void AnswerCurveMatrix(const Job& job) {
    const CscMatrix matrix = CurveMatrix(job);
    std::memcpy(job.words.data(), matrix.Rows().data(), sizeof(matrix.Rows()));
}

/// Changes a video's red, green and blue by a curve, and writes the resulting luma or chroma. Surfaces:
/// target, source, curve. The first word sets the dither for luma; 0: none.
Status ApplyRgbCurve(const Job& job) {
    constexpr float kMostNoise = 255;
    const bool isLuma = job.id == Shader::ApplyRgbCurveToLuma;
    const float noise = isLuma ? std::trunc(std::clamp(job.Number(0), 0.0f, kMostNoise)) : 0;
    const CscMatrix matrix = CurveMatrix(job);
    const auto& rows = matrix.Rows();
    const HwSurface& luma = job.Plane(1);
    const std::array<float, 4> noiseAndSize{static_cast<float>(luma.GetWidthInFormat(HwFormat::R8G8B8A8)),
                                            static_cast<float>(luma.height), noise};
    const auto constants =
        FloatConstants({rows[0], rows[1], rows[2], {1}, noise > 0 ? noiseAndSize : std::array<float, 4>{}});
    return DrawContrast(job, isLuma ? passes::kApplyRgbCurveToLuma : passes::kApplyRgbCurveToChroma,
                        {.targets = {&job.Plane(0, isLuma ? 0 : 1)},
                         .images = {&luma, &job.Plane(1, 1), &job.Plane(2)},
                         .constants = constants});
}

/// Adds all lumas of a picture to a histogram. Surfaces: histogram, luma.
Status CountJob(const Job& job) {
    const HwSurface& luma = job.Plane(1);
    return CountLumas(job.Plane(0), luma, WholePlanePart(luma));
}

/// Replaces lumas by those of a table. Surfaces: target, table, source, and histogram to clear.
Status MapJob(const Job& job) {
    const HwSurface &target = job.Plane(0), &source = job.Plane(2);
    return MapLumas(target, source, job.Plane(1), job.Plane(3), WholePlanePart(source, target));
}

/// Makes the table for `MapJob`. Surfaces: histogram; table and gain for chroma (written); history (updated).
Status TableJob(const Job& job) {
    return MakeLumaTable(job.Plane(0), job.Plane(1), job.Plane(2), job.Plane(3),
                         {.pixels = job.words[0],
                          .strength = job.Number(1),
                          .displacementScale = job.Number(2),
                          .fadesHighlights = job.words[3] != 0});
}

/// Multiplies chroma by word 1. For `ScaleChromaByLuma`, words 2 to 9 are
/// `DynamicContrastSettings::lumaLimits`. Surfaces: source, target.
Status ChromaJob(const Job& job) {
    const HwSurface &from = job.Plane(0, 1), &to = job.Plane(1, 1);
    OwnedSurface stored;  // the gain if the tool gives 0: also 0, as new surfaces hold zeros
    const Status status = EnsureSurface(job.device, stored, 4, 1, SurfaceFormat::XRGB8888,
                                        WorkspaceRequest(/*isProtected=*/false));
    if (status != Status::Ok) return status;
    const PlanePart part = WholePlanePart(from, to);
    if (job.id == Shader::ScaleChroma)
        return ScaleChroma(to, from, part, job.Number(0), *stored->MainPlane());
    return ScaleChromaByLuma(to, job.Plane(0), from, part, job.Number(0), *stored->MainPlane(),
                             {job.Number(1), job.Number(2), job.Number(3), job.Number(4), job.Number(5),
                              job.Number(6), job.Number(7), job.Number(8)});
}

/// Copies all planes, or only luma. Surfaces: target, source. `CopySingles` and `CopyPairs` run whichever
/// shader suits the plane, as their own ones only suit some formats.
Status CopyJob(const Job& job) {
    const auto copy = [&](size_t plane) {
        const HwSurface *const to = FindPlane(job[0], plane), *const from = FindPlane(job[1], plane);
        if (!to || !from) return plane == 0 ? Status::Failed : Status::Ok;
        if (job.id == Shader::CopyElements || job.id == Shader::CopyLuma)
            return CopyPlaneElements(*to, *from, job.id.AsShader());
        return CopyPlaneElements(*to, *from);
    };
    const Status status = copy(0);
    return status != Status::Ok || job.id == Shader::CopyLuma ? status : copy(1);
}

/// Draws the last picture sharpened, with lumas from a table if the job has one, and denoises the new one,
/// the source, for the next call. Surfaces: target, source, last picture, table, histogram, spent histogram,
/// next picture. Words: bits (1: denoise, 2: sharpen), sharpness, threshold of noise in 8-bit steps. As in
/// playback, a new pixel's weight rises by 0.9 between a difference of 1.5 steps and the threshold.
/// `detailRange` is the default of `CombinedEnhancerSettings`: full sharpness up to 40 8-bit steps, none from
/// 50 on. `numbersEToG` are playback's values for full sharpness.
Status DelayJob(const Job& job) {
    const HwSurface &target = job.Plane(0), &source = job.Plane(1);
    if (!HoldsPlane(job.Plane(6), source)) return Status::Failed;
    DelayedPlanes planes{target, source, job.Plane(2), job.Plane(6)};
    if (job.id == Shader::EnhanceDelayedByTable) {
        planes.table = &job.Plane(3);
        planes.spentCounts = &job.Plane(5);
        planes.counts = &job.Plane(4);
    }
    return EnhanceDelayed(planes, WholePlanePart(source, target),
                          {.noiseSlope = 0.9f / std::max(0.01f, job.Number(2) - 1.5f),
                           .detail = job.Number(1),
                           .detailRange = {40, 50},
                           .modes = job.words[0],
                           .numbersEToG = {0.12f, 0.15f, 0.15f}});
}

constexpr uint32_t kHistory = 4 * kLumaTableHistory;  // in bytes
constexpr JobRow kContrastRows[] = {
    // job, number of surfaces, of words, function, needs (`chroma`: a bit for each surface that must have it;
    // `memory`: a surface and its least bytes), function that writes answers to the words
    {Shader::FindBlockMeans, 2, 0, BlockMeansJob},
    {Shader::FindBlockRanges, 2, 0, Reduce<passes::kBlockRanges, 1>},
    {Shader::FindBlockSteps, 2, 0, BlockStepsJob},
    {Shader::CompareThreeFrames, 5, 1, CompareFramesJob, {.wordBytes = 2}},
    {Shader::FindBlockLimits, 3, 0, Reduce<passes::kBlockLimits, 2>},
    {Shader::JoinBlockLimits, 4, 0, Reduce<passes::kBlockLimitsNext, 2>},
    {Shader::SumBlockSquares, 3, 0, Reduce<passes::kBlockSums, 2>},
    {Shader::JoinBlockSquares, 4, 0, Reduce<passes::kBlockSumsNext, 2>},
    {Shader::CountBlockLumas, 3, 0, CountBlocksJob},
    {Shader::JoinBlockCounts, 10, 0, SumCountsJob},
    {Shader::SumBlockCounts, 16, 0, SumCountsJob},
    {Shader::ApplyLumaCurve, JobRow::kAny, 1, ApplyCurve},
    {Shader::ApplyChromaGain, 2, 1, ApplyChromaGain, {.chroma = 0b11}},
    {Shader::ApplyRgbCurveToLuma, 3, 12, ApplyRgbCurve, {.chroma = 0b10}, AnswerCurveMatrix},
    {Shader::ApplyRgbCurveToChroma, 3, 12, ApplyRgbCurve, {.chroma = 0b11}, AnswerCurveMatrix},
    {Shader::CountLumas, 2, 0, CountJob, {.memory = {{{0, kTable}}}}},
    {Shader::MapLumas, 4, 0, MapJob, {.memory = {{{1, kTable}, {3, kTable}}}}},
    {Shader::ScaleChroma, 2, 1, ChromaJob, {.chroma = 0b11}},
    {Shader::MakeLumaTable, 4, 4, TableJob, {.memory = {{{0, kTable}, {1, kTable}, {3, kHistory}}}}},
    {Shader::CopyElements, 2, 0, CopyJob},
    {Shader::CopySingles, 2, 0, CopyJob},
    {Shader::CopyPairs, 2, 0, CopyJob},
    {Shader::CopyLuma, 2, 0, CopyJob},
    {Shader::EnhanceDelayedByTable, 7, 3, DelayJob, {.memory = {{{3, kTable}, {4, kTable}, {5, kTable}}}}},
    {Shader::EnhanceDelayed, 7, 3, DelayJob},
    {Shader::ScaleChromaByLuma, 2, 9, ChromaJob, {.chroma = 0b11}},
};

}  // namespace

const std::span<const JobRow> kContrastJobs = kContrastRows;

}  // namespace mmd
