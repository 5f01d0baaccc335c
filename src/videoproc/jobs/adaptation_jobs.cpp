#include <algorithm>
#include <array>
#include <initializer_list>

#include "gpu/packet_writer.h"
#include "videoproc/features/enhance/contrast/contrast_table.h"
#include "videoproc/features/enhance/holistic/adaptation_passes.h"
#include "videoproc/features/enhance/holistic/edge_noise_filter.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/jobs/job_room.h"
#include "videoproc/launchers/plane_part.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/scaling/surface_blit.h"

// The steps of features that remove what compression does to pictures.

namespace mmd {
namespace {

programs::PlanePart WholeWithMaps(const HwSurface& luma) {
    programs::PlanePart part = WholePlanePart(luma);
    part.targetPitch = (luma.width + 15) / 16 * 16;
    return part;
}

/// The strength of a filter, in percent, for pictures of a usual size.
EdgeNoiseParams ParamsOf(const Job& job) {
    return InterpolateStrengthParams(static_cast<float>(job.words[0]) / 100, 720, 480);
}

/// A number for each 4 by 4 pixels. Those of chroma are pairs.
bool HoldsMapOf(const HwSurface& map, const HwSurface& plane, uint32_t pitch, uint32_t parts = 1) {
    const uint32_t pixels = plane.width * plane.bytesPerElement / parts;
    return HoldsMap(map, pitch, parts * ((pixels + 3) / 4), (plane.height + 3) / 4);
}

/// One number for each 8 by 8 pixels.
bool HoldsBlocksOf(const HwSurface& map, const programs::PlanePart& part) {
    const uint32_t across = part.Width() / 8;
    return HoldsMap(map, across, across, part.Height() / 8);
}

/// Luma, map, strength.
Status FlatBlocksJob(const Job& job) {
    const HwSurface &luma = job.Plane(0), &map = job.Plane(1);
    if (!HoldsMapOf(map, luma, FlatMapPitch(luma.width * luma.bytesPerElement))) return Status::Failed;
    return FindFlatBlocks(map, luma, job.Plane(2), WholePlanePart(luma));
}

/// Luma, map, noise, target, strength. The third word is the map's pitch.
Status SmoothAreasJob(const Job& job) {
    const HwSurface &luma = job.Plane(0), &target = job.Plane(3);
    if (!HoldsMapOf(job.Plane(1), luma, job.words[2])) return Status::Failed;
    return DrawSmoothAreas(target, luma, job.Plane(1), job.Plane(2), job.Plane(4),
                           FindPlanePart(luma, target, WholeRect(job[0])), job.words[2]);
}

/// From one map to another. The words tell how many blocks there are across and down, and the maps' pitch.
Status SmoothBlocksJob(const Job& job) {
    const uint32_t across = job.words[1], down = job.words[2], pitch = job.words[3];
    if (!HoldsMap(job.Plane(0), pitch, across, down) || !HoldsMap(job.Plane(1), pitch, across, down))
        return Status::Failed;
    return SmoothFlatBlocks(job.Plane(1), job.Plane(0), {.right = 4 * across, .bottom = 4 * down}, pitch);
}

/// Picture and map.
Status FlatChromaJob(const Job& job) {
    const HwSurface* const chroma = FindPlane(job[0], 1);
    if (!chroma ||
        !HoldsMapOf(job.Plane(1), *chroma, FlatMapPitch(chroma->width * chroma->bytesPerElement), 2))
        return Status::Failed;
    return FindFlatChroma(job.Plane(1), *chroma);
}

/// Picture, map, noise, target. The third word is the map's pitch, the last one the strength.
Status SmoothChromaJob(const Job& job) {
    const HwSurface *const chroma = FindPlane(job[0], 1), *const target = FindPlane(job[3], 1);
    if (!chroma || !target || !HoldsMapOf(job.Plane(1), *chroma, job.words[2], 2)) return Status::Failed;
    return DrawSmoothChroma(*target, *chroma, job.Plane(1), job.Plane(2), job.words[2],
                            static_cast<float>(job.words[6]));
}

Status CopyRowsJob(const Job& job) { return CopyRows(job.Plane(0), job.Plane(1)); }

/// Luma, two limits, two maps of artefacts.
Status BlockEdgesJob(const Job& job) {
    const HwSurface& luma = job.Plane(0);
    const programs::PlanePart part = WholePlanePart(luma);
    for (size_t i = 1; i < job.surfaces.size(); ++i)
        if (!HoldsBlocksOf(job.Plane(i), part)) return Status::Failed;
    std::array<OwnedSurface, 2> steps;
    for (OwnedSurface& map : steps) {
        const Status status = KeepSurface(job.device, map, part.Width() / 8 * (part.Height() / 8), 1);
        if (status != Status::Ok) return status;
    }
    return FindBlockEdges(luma,
                          {{steps[0]->MainPlane(), steps[1]->MainPlane()},
                           {&job.Plane(1), &job.Plane(2)},
                           {&job.Plane(3), &job.Plane(4)}},
                          part, static_cast<float>(job.words[0]));
}

/// From one pair of luma and chroma to another; each plane is a surface.
Status CopyPartJob(const Job& job) {
    const HwSurface &luma = job.Plane(0), &target = job.Plane(1);
    return CopyPicturePart({target, job.Plane(3)}, {luma, job.Plane(2)},
                           FindPlanePart(luma, target, WholeRect(job[0])));
}

/// Luma, chroma, limits, artefacts.
Status SmoothEdgesJob(const Job& job) {
    const HwSurface &luma = job.Plane(0), &chroma = job.Plane(1);
    const programs::PlanePart part = WholePlanePart(luma);
    const bool hasChroma =
        chroma.width * chroma.bytesPerElement >= part.right && chroma.height >= (part.bottom + 1) / 2;
    if (!hasChroma || !HoldsBlocksOf(job.Plane(2), part) || !HoldsBlocksOf(job.Plane(3), part))
        return Status::Failed;
    return SmoothBlockEdges({luma, chroma}, job.Plane(3), job.Plane(2), part,
                            job.id == Shader::SmoothUpperEdges);
}

// The steps of a spectrum write the first surface.

Status SamplesJob(const Job& job) {
    const HwSurface& luma = job.Plane(1);
    return TakeSpectrumSamples(job.Plane(0), luma, WholePlanePart(luma));
}
Status SpectraJob(const Job& job) {
    OwnedSurface factors;
    const Status status = KeepSpectrumFactors(job.device, factors);
    return status == Status::Ok ? FindSpectra(job.Plane(0), job.Plane(1), *factors->MainPlane()) : status;
}
Status PowerJob(const Job& job) { return FindMeanPower(job.Plane(0), job.Plane(1)); }

/// Luma, edges, edges of half the size.
Status EdgesJob(const Job& job) {
    const HwSurface& luma = job.Plane(0);
    const programs::PlanePart part = WholeWithMaps(luma);
    if (!HoldsBytes(job.Plane(1), part.targetPitch, part.right, part.bottom) ||
        !HoldsBytes(job.Plane(2), part.targetPitch / 2, (part.right + 1) / 2, (part.bottom + 1) / 2))
        return Status::Failed;
    return FindEdges(job.Plane(1), job.Plane(2), luma, part,
                     static_cast<float>(ParamsOf(job).edgeThresholds[0]));
}

programs::PlanePart MapsOf(const Job& job) {
    return {.right = job.words[2], .bottom = job.words[3], .targetPitch = (job.words[2] + 15) / 16 * 16};
}

/// The words tell the size of the maps.
bool HoldsMaps(const Job& job, std::initializer_list<size_t> surfaces) {
    constexpr uint32_t kMost = 16384;
    const programs::PlanePart part = MapsOf(job);
    return part.right <= kMost && std::ranges::all_of(surfaces, [&](size_t surface) {
               return HoldsBytes(job.Plane(surface), part.targetPitch, part.right, part.bottom);
           });
}

Status SpreadJob(const Job& job) {
    if (!HoldsMaps(job, {0, 1})) return Status::Failed;
    return SpreadEdges(job.Plane(1), job.Plane(0), MapsOf(job));
}

/// Edges, spread edges, noisy pixels, texture, statistics.
Status NoisyPixelsJob(const Job& job) {
    if (!HoldsMaps(job, {0, 2, 3})) return Status::Failed;
    return FindNoisyPixels(job.Plane(2), job.Plane(4), job.Plane(0), job.Plane(1), job.Plane(3), MapsOf(job),
                           static_cast<float>(ParamsOf(job).edgeThresholds[0]));
}

/// Source, noisy pixels, a picture in between, target.
Status AverageJob(const Job& job) {
    const programs::PlanePart part = WholeWithMaps(job.Plane(0));
    if (!HoldsBytes(job.Plane(1), part.targetPitch, part.right, part.bottom)) return Status::Failed;
    const EdgeNoiseParams params = ParamsOf(job);
    OwnedSurface weights;
    Status status = WriteRangeWeights(job.device, weights, params);
    if (status != Status::Ok) return status;
    const HwSurface &noisy = job.Plane(1), &table = *weights->MainPlane();
    const float gain = 1 + static_cast<float>(params.gain) / 100;
    const auto run = [&](size_t to, size_t from, float share) {
        const HwSurface &source = job.Plane(from), &target = job.Plane(to);
        return AverageNoise(target, source, noisy, (source.width + 15) / 16 * 16, table,
                            FindPlanePart(source, target, WholeRect(job[from])), share);
    };
    if (params.passes == 0) return run(3, 0, gain);
    status = run(2, 0, gain);
    return status == Status::Ok ? run(3, 2, gain / 2) : status;
}

/// Target, then what it is made of. The word is a number for the shader.
Status CombineJob(const Job& job) {
    const bool subtracts = job.id == Shader::FindFiltered;
    const HwSurface &target = job.Plane(0), &first = job.Plane(1), &whole = subtracts ? first : target;
    const SurfaceRect all = WholeRect(whole);
    const float number = job.Number(0);
    const auto constants = FloatConstants({{0, number, number, number}});
    return RunPass(job.device, subtracts ? passes::kSubtractSmall : passes::kAddFiltered,
                   {.targets = {&target},
                    .images = {&first, &job.Plane(2)},
                    .to = all,
                    .from = all,
                    .constants = constants});
}

Status CountEdgesJob(const Job& job) {
    const HwSurface& luma = job.Plane(0);
    return CountBlockEdges(job.Plane(1), luma, WholePlanePart(luma));
}

constexpr JobRow kAdaptationRows[] = {
    {Shader::CopyRows, JobCondition::None, 2, 0, CopyRowsJob},
    {Shader::FindFlatChroma, JobCondition::None, 2, 0, FlatChromaJob},
    {Shader::DrawSmoothChroma, JobCondition::None, 4, 7, SmoothChromaJob, {.room = {{{2, kLevels}}}}},
    {Shader::FindFlatBlocks, JobCondition::None, 3, 6, FlatBlocksJob},
    {Shader::DrawSmoothAreas, JobCondition::None, 5, 7, SmoothAreasJob, {.room = {{{2, kLevels}}}}},
    {Shader::SmoothFlatBlocks, JobCondition::None, 2, 4, SmoothBlocksJob},
    {Shader::MeasureBlockEdges, JobCondition::None, 5, 1, BlockEdgesJob},
    {Shader::CopyBothPlanes, JobCondition::None, 4, 0, CopyPartJob},
    {Shader::SmoothLeftEdges, JobCondition::None, 4, 0, SmoothEdgesJob},
    {Shader::SmoothUpperEdges, JobCondition::None, 4, 0, SmoothEdgesJob},
    {Shader::FindFiltered, JobCondition::None, 3, 1, CombineJob},
    {Shader::AddFiltered, JobCondition::None, 3, 1, CombineJob},
    {Shader::TakeSamples, JobCondition::None, 2, 0, SamplesJob, {.room = {{{0, kSpectra}}}}},
    {Shader::FindSpectra, JobCondition::None, 2, 0, SpectraJob, {.room = {{{0, kSpectra}, {1, kSpectra}}}}},
    {Shader::FindMeanPower, JobCondition::None, 2, 0, PowerJob, {.room = {{{0, kLevels}, {1, kSpectra}}}}},
    {Shader::FindEdges, JobCondition::None, 3, 1, EdgesJob},
    {Shader::SpreadEdges, JobCondition::None, 2, 4, SpreadJob},
    {Shader::FindNoisyPixels, JobCondition::None, 5, 4, NoisyPixelsJob},
    {Shader::AverageNoise, JobCondition::None, 4, 1, AverageJob},
    {Shader::CountBlockEdges, JobCondition::None, 2, 0, CountEdgesJob},
};

}  // namespace

const std::span<const JobRow> kAdaptationJobs = kAdaptationRows;

}  // namespace mmd
