#include <algorithm>
#include <array>
#include <initializer_list>

#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/enhance/holistic/adaptation_passes.h"
#include "videoproc/features/enhance/holistic/edge_noise_filter.h"
#include "videoproc/jobs/job_checks.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/plane_part.h"

// Jobs against banding, blocking and mosquito noise. A job is a single step of video processing that
// developers' tools run by number, to see what one GPU program does. They pass surfaces, some of which are
// maps with a value for each pixel or block, and words, which are 32-bit arguments.

namespace mmd {
namespace {

/// Returns the size of the maps for mosquito noise: with a byte for each pixel, and smaller ones with a byte
/// for each 2x2. In jobs, unlike in playback, both have the same pitch.
EdgeMapSize MapsOf(uint32_t width, uint32_t height) {
    EdgeMapSize size = EdgeMapsFor(width, height);
    size.halfPitch = size.pitch;
    return size;
}
EdgeMapSize MapsOf(const HwSurface& luma) { return MapsOf(luma.width * luma.bytesPerElement, luma.height); }

/// Returns the filter's parameters for a strength in percent, the first word. Jobs take those for 720x480.
EdgeNoiseParams ParamsOf(const Job& job) {
    return InterpolateStrengthParams(static_cast<float>(job.words[0]) / 100, 720, 480);
}

/// Whether the map has a value for each 4x4 pixels of the plane, and each of its `parts`: 2 for U and V.
bool HoldsMapOf(const HwSurface& map, const HwSurface& plane, uint32_t pitch, uint32_t parts = 1) {
    const uint32_t pixels = plane.width * plane.bytesPerElement / parts;
    return HoldsMap(map, pitch, parts * ((pixels + 3) / 4), (plane.height + 3) / 4);
}

/// Whether the map has a value for each 8x8 pixels.
bool HoldsBlocksOf(const HwSurface& map, const PlanePart& part) {
    const uint32_t across = part.Width() / 8;
    return HoldsMap(map, across, across, part.Height() / 8);
}

/// Maps flat blocks, where banding shows. Surfaces: luma, map (written), strength.
Status FlatBlocksJob(const Job& job) {
    const HwSurface &luma = job.Plane(0), &map = job.Plane(1);
    if (!HoldsMapOf(map, luma, FlatMapPitch(luma.width * luma.bytesPerElement))) return Status::Failed;
    return FindFlatBlocks(map, luma, job.Plane(2));
}

/// Removes banding. Surfaces: luma, map of `SmoothBlocksJob`, dither, target, strength. Word 3: map's pitch.
Status SmoothAreasJob(const Job& job) {
    const HwSurface &luma = job.Plane(0), &target = job.Plane(3);
    if (!HoldsMapOf(job.Plane(1), luma, job.words[2])) return Status::Failed;
    return DrawSmoothAreas(target, luma, job.Plane(1), job.Plane(2), job.Plane(4),
                           FindPlanePart(luma, target, WholeRect(job[0])), job.words[2]);
}

/// Finds banding in a map of `FlatBlocksJob`. Surfaces: map, result. Words 2 to 4: columns, rows, pitch.
Status SmoothBlocksJob(const Job& job) {
    const uint32_t across = job.words[1], down = job.words[2], pitch = job.words[3];
    if (!HoldsMap(job.Plane(0), pitch, across, down) || !HoldsMap(job.Plane(1), pitch, across, down))
        return Status::Failed;
    return SmoothFlatBlocks(job.Plane(1), job.Plane(0), {across, down, pitch});
}

/// Does the same as `FlatBlocksJob` for chroma. Surfaces: picture, map.
Status FlatChromaJob(const Job& job) {
    const HwSurface& chroma = job.Plane(0, 1);
    if (!HoldsMapOf(job.Plane(1), chroma, FlatMapPitch(chroma.width * chroma.bytesPerElement), 2))
        return Status::Failed;
    return FindFlatChroma(job.Plane(1), chroma);
}

/// Removes banding from chroma. Surfaces: picture, map, dither, target. Word 3: map's pitch; last: strength.
Status SmoothChromaJob(const Job& job) {
    const HwSurface& chroma = job.Plane(0, 1);
    if (!HoldsMapOf(job.Plane(1), chroma, job.words[2], 2)) return Status::Failed;
    return DrawSmoothChroma(job.Plane(3, 1), chroma, job.Plane(1), job.Plane(2), job.words[2], job.words[6]);
}

/// Copies a plane into linear memory. Surfaces: target, source.
Status CopyRowsJob(const Job& job) { return CopyRows(job.Plane(0), job.Plane(1)); }

/// Finds edges of coded blocks. Surfaces: luma; then maps of strengths at left edges, at upper ones, of
/// artefacts at left edges, at upper ones. The word is the strength, 1 to 100.
Status BlockEdgesJob(const Job& job) {
    const HwSurface& luma = job.Plane(0);
    const PlanePart part = WholePlanePart(luma);
    for (size_t i = 1; i < job.surfaces.size(); ++i)
        if (!HoldsBlocksOf(job.Plane(i), part)) return Status::Failed;
    std::array<OwnedSurface, 2> steps;  // two more maps, which the shader writes, but tools don't get
    for (OwnedSurface& map : steps) {
        const Status status = EnsureSurface(job.device, map, part.Width() / 8 * (part.Height() / 8), 1,
                                            SurfaceFormat::XRGB8888, WorkspaceRequest(luma.IsProtected()));
        if (status != Status::Ok) return status;
    }
    return FindBlockEdges(luma,
                          {{steps[0]->MainPlane(), steps[1]->MainPlane()},
                           {&job.Plane(1), &job.Plane(2)},
                           {&job.Plane(3), &job.Plane(4)}},
                          part, job.words[0]);
}

/// Copies a picture. Surfaces: luma, new luma, chroma, new chroma.
Status CopyPartJob(const Job& job) {
    const HwSurface &luma = job.Plane(0), &target = job.Plane(1);
    return CopyPicturePart({target, job.Plane(3)}, {luma, job.Plane(2)},
                           FindPlanePart(luma, target, WholeRect(job[0])));
}

/// Smooths left or upper edges of coded blocks. Surfaces: luma, chroma, maps of strengths and artefacts.
Status SmoothEdgesJob(const Job& job) {
    const HwSurface &luma = job.Plane(0), &chroma = job.Plane(1);
    const PlanePart part = WholePlanePart(luma);
    const bool hasChroma =
        chroma.width * chroma.bytesPerElement >= part.right && chroma.height >= (part.bottom + 1) / 2;
    if (!hasChroma || !HoldsBlocksOf(job.Plane(2), part) || !HoldsBlocksOf(job.Plane(3), part))
        return Status::Failed;
    return SmoothBlockEdges({luma, chroma}, job.Plane(3), job.Plane(2), part,
                            job.id == Shader::SmoothUpperEdges);
}

// The passes that find the spectrum of a picture: each reads the second surface, and writes the first one.

Status SamplesJob(const Job& job) {
    const HwSurface& luma = job.Plane(1);
    const PlanePart all = WholePlanePart(luma);
    return TakeSpectrumSamples(job.Plane(0), luma, all.right, all.bottom);
}
Status SpectraJob(const Job& job) {
    OwnedSurface factors;
    const Status status = EnsureSpectrumFactors(job.device, factors);
    return status == Status::Ok ? FindSpectra(job.Plane(0), job.Plane(1), *factors->MainPlane()) : status;
}
Status PowerJob(const Job& job) { return FindMeanPower(job.Plane(0), job.Plane(1)); }

/// Finds edges, which mosquito noise surrounds. Surfaces: luma, map, map of half the size. Word: strength.
Status EdgesJob(const Job& job) {
    const HwSurface& luma = job.Plane(0);
    const EdgeMapSize size = MapsOf(luma);
    if (!HoldsBytes(job.Plane(1), size.pitch, size.width, size.height) ||
        !HoldsBytes(job.Plane(2), size.halfPitch, size.HalfWidth(), size.HalfHeight()))
        return Status::Failed;
    return FindEdges(job.Plane(1), job.Plane(2), luma, size, ParamsOf(job).edgeThresholds);
}

/// The same as `MapsOf` above, for jobs whose third and fourth word are the picture's size.
EdgeMapSize MapsOf(const Job& job) { return MapsOf(job.words[2], job.words[3]); }

/// Whether these surfaces have a byte for each pixel of the picture, whose size is the third and fourth word.
bool HoldsMaps(const Job& job, std::initializer_list<size_t> surfaces) {
    constexpr uint32_t kMost = 16384;  // the largest width of a picture
    if (job.words[2] > kMost) return false;
    const EdgeMapSize size = MapsOf(job);
    return std::ranges::all_of(surfaces, [&](size_t surface) {
        return HoldsBytes(job.Plane(surface), size.pitch, size.width, size.height);
    });
}

/// Widens edges to the pixels around them. Surfaces: map of half the size from `EdgesJob`, widened edges.
/// Both need space for a map of the full size. Words 3 and 4: the picture's width and height.
Status SpreadJob(const Job& job) {
    if (!HoldsMaps(job, {0, 1})) return Status::Failed;
    return SpreadEdges(job.Plane(1), job.Plane(0), MapsOf(job));
}

/// Finds noise around edges. Surfaces: edges, widened edges, result, texture, statistics. Words: strength, a
/// reserved one, the picture's width and height.
Status NoisyPixelsJob(const Job& job) {
    if (!HoldsMaps(job, {0, 2, 3})) return Status::Failed;
    const EdgeMapSize size = MapsOf(job);
    if (!HoldsBytes(job.Plane(1), size.halfPitch, size.HalfWidth(), size.HalfHeight())) return Status::Failed;
    return FindNoisyPixels(job.Plane(2), job.Plane(4), job.Plane(0), job.Plane(1), job.Plane(3), size,
                           ParamsOf(job).edgeThresholds[0]);
}

/// Averages noise away. Surfaces: source, noisy pixels, result of the first pass, target. Word: strength.
Status AverageJob(const Job& job) {
    const EdgeMapSize size = MapsOf(job.Plane(0));
    if (!HoldsBytes(job.Plane(1), size.pitch, size.width, size.height)) return Status::Failed;
    const EdgeNoiseParams params = ParamsOf(job);
    OwnedSurface weights;
    Status status = WriteRangeWeights(job.device, weights, params);
    if (status != Status::Ok) return status;
    const HwSurface &noisy = job.Plane(1), &table = *weights->MainPlane();
    NoiseAverage average{.mapPitch = size.pitch, .gain = 1 + static_cast<float>(params.gain) / 100};
    const auto run = [&](size_t to, size_t from) {
        const HwSurface &source = job.Plane(from), &target = job.Plane(to);
        return AverageNoise(target, source, noisy, table, WholePlanePart(source, target), average);
    };
    if (params.passes == 0) return run(3, 0);  // 0: only one pass
    status = run(2, 0);
    if (status != Status::Ok) return status;
    average.gain /= 2;
    average.isSecond = true;
    return run(3, 2);
}

/// Surfaces: target, first picture, second picture. Subtracts one picture from the other or adds them, scaled
/// by the word. The area is that of the first picture when it subtracts, and else that of the target.
Status CombineJob(const Job& job) {
    const bool subtracts = job.id == Shader::FindFiltered;
    const HwSurface &target = job.Plane(0), &first = job.Plane(1), &whole = subtracts ? first : target;
    const SurfaceRect all = WholeRect(whole);
    if (!HoldsRect(target, all)) return Status::Failed;
    const float number = job.Number(0);
    const auto constants = FloatConstants({{0, number, number, number}});
    return RunPass(job.device, subtracts ? passes::kSubtractSmall : passes::kAddFiltered,
                   {.targets = {&target},
                    .images = {&first, &job.Plane(2)},
                    .to = all,
                    .from = all,
                    .constants = constants});
}

/// Counts the steps at edges of coded blocks. Surfaces: luma, counts.
Status CountEdgesJob(const Job& job) {
    const HwSurface& luma = job.Plane(0);
    const PlanePart all = WholePlanePart(luma);
    const uint32_t counters = BlockCounters(all.right);
    if (!HoldsMap(job.Plane(1), counters, counters, 1)) return Status::Failed;
    return CountBlockEdges(job.Plane(1), luma, all.right, all.bottom);
}

constexpr JobRow kAdaptationRows[] = {
    // job, surfaces, words (some are reserved), function, needs (`chroma`: bits; `memory`: surface, size)
    {Shader::CopyRows, 2, 0, CopyRowsJob},
    {Shader::FindFlatChroma, 2, 0, FlatChromaJob, {.chroma = 0b1}},
    {Shader::DrawSmoothChroma, 4, 7, SmoothChromaJob, {.chroma = 0b1001, .memory = {{{2, kTable}}}}},
    {Shader::FindFlatBlocks, 3, 6, FlatBlocksJob},
    {Shader::DrawSmoothAreas, 5, 7, SmoothAreasJob, {.memory = {{{2, kTable}}}}},
    {Shader::SmoothFlatBlocks, 2, 4, SmoothBlocksJob},
    {Shader::MeasureBlockEdges, 5, 1, BlockEdgesJob},
    {Shader::CopyBothPlanes, 4, 0, CopyPartJob},
    {Shader::SmoothLeftEdges, 4, 0, SmoothEdgesJob},
    {Shader::SmoothUpperEdges, 4, 0, SmoothEdgesJob},
    {Shader::FindFiltered, 3, 1, CombineJob},
    {Shader::AddFiltered, 3, 1, CombineJob},
    {Shader::TakeSamples, 2, 0, SamplesJob, {.memory = {{{0, kSpectra}}}}},
    {Shader::FindSpectra, 2, 0, SpectraJob, {.memory = {{{0, kSpectra}, {1, kSpectra}}}}},
    {Shader::FindMeanPower, 2, 0, PowerJob, {.memory = {{{0, kTable}, {1, kSpectra}}}}},
    {Shader::FindEdges, 3, 1, EdgesJob},
    {Shader::SpreadEdges, 2, 4, SpreadJob},
    {Shader::FindNoisyPixels, 5, 4, NoisyPixelsJob},
    {Shader::AverageNoise, 4, 1, AverageJob},
    {Shader::CountBlockEdges, 2, 0, CountEdgesJob},
};

}  // namespace

const std::span<const JobRow> kAdaptationJobs = kAdaptationRows;

}  // namespace mmd
