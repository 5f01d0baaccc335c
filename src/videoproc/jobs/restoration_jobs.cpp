#include <algorithm>
#include <array>

#include "gpu/surface_lock.h"
#include "videoproc/features/enhance/block_denoiser.h"
#include "videoproc/features/enhance/denoiser.h"
#include "videoproc/features/enhance/detail_enhancer.h"
#include "videoproc/features/enhance/drawn_detail_enhancer.h"
#include "videoproc/features/enhance/fields/cadence_detector.h"
#include "videoproc/features/enhance/fields/five_field_deinterlacer.h"
#include "videoproc/features/enhance/mosquito_noise_reducer.h"
#include "videoproc/features/enhance/noise_estimator.h"
#include "videoproc/jobs/job_checks.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/passes/plane_blit.h"

// Jobs for noise, compression artefacts, sharpening, and deinterlacing with five fields. A job is a single
// step that developers' tools run by number, with surfaces and words, which are 32-bit arguments.

namespace mmd {
namespace {

/// Whether these surfaces' luma is as large as `source`, as programs access it wherever that has pixels.
bool HoldLuma(const Job& job, std::initializer_list<size_t> surfaces, const HwSurface& source) {
    return std::ranges::all_of(surfaces,
                               [&](size_t surface) { return HoldsPlane(job.Plane(surface), source); });
}

Status ReadNumbers(VideoSurface& surface, std::span<float> numbers) {
    return ReadBytes(surface, std::as_writable_bytes(numbers));
}

/// Denoises. Surfaces: target, picture, last result, which `DenoiseWithHistory` replaces.
Status DenoisePicture(const Job& job) {
    Status status = Status::Ok;
    for (size_t i = 0; i < 2 && status == Status::Ok; ++i) {
        const HwSurface *const target = FindPlane(job[0], i), *const current = FindPlane(job[1], i),
                               *const last = FindPlane(job[2], i);
        if (!target && i != 0) break;
        if (!current || !last || !HoldsPlane(*last, *current) || (target && !HoldsPlane(*target, *current)))
            return Status::Failed;
        // The result goes to the target, or replaces `last` and is copied to the target, if there is one.
        const bool replacesLast = job.id == Shader::DenoiseWithHistory;
        status = DrawDenoised(
            job.device, {replacesLast ? *last : *target, *current, *last, replacesLast ? target : nullptr},
            job.Number(0));
    }
    return status;
}

/// Sharpens luma. Surfaces: target, source. The word is the strength.
Status EnhanceDetail(const Job& job) {
    const HwSurface &target = job.Plane(0), &source = job.Plane(1);
    if (!HoldsPlane(target, source)) return Status::Failed;
    return DrawDetail(job.device, target, source, WholeRect(source), job.Number(0),
                      job.id == Shader::EnhanceDetailOld);
}

// Remove ringing and blocking with shaders.

/// Draws luma without artefacts. Surfaces: target, source, results of `Halve` and `LimitSteps`. The words are
/// the members of `SmallLumaWeights`.
Status JoinSmall(const Job& job) {
    if (!HoldLuma(job, {0}, job.Plane(1))) return Status::Failed;
    return JoinSmallLuma(job.device, job.Plane(0), {job.Plane(1), job.Plane(2), job.Plane(3)},
                         {job.Number(0), job.Number(1), job.Number(2), job.Number(3), job.Number(4),
                          job.Number(5), job.Number(6)});
}
/// Surfaces: target, luma. `HalveLuma` draws half the size. Words: the range of luma at an edge, and the
/// largest difference that is ringing. `SmoothSmallLuma` keeps the size. Words: sharpness, smoothing.
Status Halve(const Job& job) {
    const bool keepsSize = job.id != Shader::HalveLuma;
    if (keepsSize && !HoldLuma(job, {0}, job.Plane(1))) return Status::Failed;
    const auto run = keepsSize ? SmoothHalfLuma : HalveLuma;
    return run(job.device, job.Plane(0), job.Plane(1), job.Number(0), job.Number(1));
}
/// Surfaces: steps between coded blocks, luma. `LimitSteps` has steps second, and limits them to 1/16.
Status FindSteps(const Job& job) { return FindBlockSteps(job.device, job.Plane(0), job.Plane(1)); }
Status LimitSteps(const Job& job) { return LimitBlockSteps(job.device, job.Plane(0), job.Plane(1), 0.0625f); }

// Deinterlace with five fields.

bool IsOdd(const Job& job) { return (job.words[0] & 0xFF) != 0; }

/// Whether a frame's memory has space for the lines of `fields` fields. Shaders take the frame's pitch.
bool HoldsFrame(const HwSurface& memory, const HwSurface& frame, const HwSurface& field, uint32_t fields) {
    return HoldsBytes(memory, frame.pitch * frame.bytesPerElement, field.width * field.bytesPerElement,
                      fields * field.height);
}

/// Makes a frame of one field. Surfaces: frame, copy of the frame, field.
Status Spread(const Job& job) {
    for (const size_t surface : {0u, 1u})
        if (!HoldsFrame(job.Plane(surface), job.Plane(0), job.Plane(2), 2)) return Status::Failed;
    return SpreadField(job.device, job.Plane(2), job.Plane(0), job.Plane(1), IsOdd(job),
                       job.id == Shader::SpreadLargeField);
}
/// Makes a frame's luma from five fields. Surfaces: these, copy of the frame, motion, frame, what moved in
/// the last field of the same lines, the same for this one, counts. The word's bits: 1 for a field with the
/// odd lines, 8 while there is no history.
Status JoinFiveFields(const Job& job) {
    std::array<const HwSurface*, 5> fields;
    for (size_t i = 0; i < fields.size(); ++i) fields[i] = &job.Plane(i);
    const HwSurface &field = *fields[0], &frame = job.Plane(7);
    const bool areLargeEnough =
        std::ranges::all_of(fields, [&](const HwSurface* other) { return HoldsPlane(*other, field); }) &&
        HoldsFrame(frame, frame, field, 2) && HoldsFrame(job.Plane(5), frame, field, 2) &&
        HoldsFrame(job.Plane(8), frame, field, 1) && HoldsFrame(job.Plane(9), frame, field, 1) &&
        HoldsBytes(job.Plane(6), frame.GetPitchInFormat(HwFormat::R32),
                   (field.width * field.bytesPerElement + 3) / 4, field.height);
    if (!areLargeEnough) return Status::Failed;
    return JoinLuma(
        job.device,
        {fields, job.Plane(5), job.Plane(6), job.Plane(7), job.Plane(8), job.Plane(9), job.Plane(10)},
        job.words[0], job.id == Shader::JoinLargeFieldLuma);
}
/// Adds the frame's chroma. Surfaces: frame, motion, field, last field, next field.
Status JoinFieldChroma(const Job& job) {
    const auto chroma = [&](size_t surface) -> const HwSurface& { return job.Plane(surface, 1); };
    const HwSurface& motion = job.Plane(1);
    const bool areLargeEnough =
        HoldsPlane(chroma(3), chroma(2)) && HoldsPlane(chroma(4), chroma(2)) &&
        HoldsFrame(chroma(0), chroma(0), chroma(2), 2) &&
        motion.pitch * motion.bytesPerElement >= chroma(2).width * chroma(2).bytesPerElement;
    if (!areLargeEnough) return Status::Failed;
    return JoinChroma(job.device, {chroma(2), chroma(3), chroma(4), motion, chroma(0)},
                      motion.GetPitchInFormat(HwFormat::R32), IsOdd(job));
}
/// Counts pixels by how much they differ between two fields. Surfaces: counts, field, next field.
Status CountChanges(const Job& job) {
    return CountFieldChanges(job.device, job.Plane(1), job.Plane(2), job.Plane(0), IsOdd(job));
}

// Measure noise, and remove it. Surfaces: luma, last luma, differences; `SumLines` also has sums by line.

Status ComparePictures(const Job& job) {
    return CompareLuma(job.device, job.Plane(0), job.Plane(1), job.Plane(2));
}
Status SumLines(const Job& job) {
    return SumNoise(job.device, job.Plane(0), job.Plane(1), job.Plane(2), job.Plane(3));
}
/// Finds how strong the noise is. Surfaces: sums by line, result. The word is the number of lines.
Status FindLevel(const Job& job) {
    return FindNoiseLevel(job.device, job.Plane(0), job.Plane(1), job.words[0]);
}
/// Averages each block with the last picture, where its vector leads. Surfaces: luma, last result, last luma,
/// vectors, target, changes by denoising, their last mean, sums for `SumBlocks`. Words: a factor for the
/// largest difference that is noise, two for the share of the last picture, and 0.001, as in playback.
Status FilterBlocks(const Job& job) {
    if (!HoldLuma(job, {4}, job.Plane(0))) return Status::Failed;
    return DenoiseBlocks(job.device,
                         {job.Plane(0), job.Plane(1), job.Plane(2), job.Plane(3), job.Plane(4), job.Plane(5),
                          job.Plane(6), job.Plane(7)},
                         job.Plane(0).width / 8,  // twice the blocks in a row
                         {job.Number(0), job.Number(1), job.Number(2), job.Number(3)});
}
/// Finds the mean of these changes. Surfaces: changes, vectors, mean, sums. Word: number of changes. The
/// first surface stands in for those that only `FilterBlocks` uses.
Status SumBlocks(const Job& job) {
    const HwSurface &blocks = job.Plane(0), &vectors = job.Plane(1), &means = job.Plane(2),
                    &sums = job.Plane(3);
    return AverageBlocks(job.device, {blocks, blocks, blocks, vectors, blocks, blocks, means, sums},
                         job.words[0]);
}

// Sharpen, and remove ringing, with kernels. Maps of ringing have a value for each block of 4x4 pixels.

/// Surfaces: luma, then for each pixel the difference from the mean around it, and the most and least luma.
Status FindDetails(const Job& job) {
    if (!HoldLuma(job, {1, 2, 3}, job.Plane(0))) return Status::Failed;
    return FindDetail(job.device, job.Plane(0), {job.Plane(1), job.Plane(2), job.Plane(3)});
}
/// The same, with the weights of a larger filter as the second surface.
Status FindFartherDetails(const Job& job) {
    if (!HoldLuma(job, {2, 3, 4}, job.Plane(0))) return Status::Failed;
    LaplacianFilter filter;
    const Status status = ReadNumbers(job[1], filter);
    if (status != Status::Ok) return status;
    return FindDetail(job.device, job.Plane(0), {job.Plane(2), job.Plane(3), job.Plane(4)}, &filter,
                      job.id == KernelJob::FindFartherDetailsSmall);
}
/// Sharpens luma. Surfaces: luma, results of `FindDetails`, target. Words: the members of `DetailLimits`.
Status AddDetails(const Job& job) {
    if (!HoldLuma(job, {1, 2, 3}, job.Plane(0))) return Status::Failed;
    return AddDetail(job.device, job.Plane(4), job.Plane(0), {job.Plane(1), job.Plane(2), job.Plane(3)},
                     {job.Number(0), job.Number(1), job.Number(2), job.Number(3)});
}

/// Whether these surfaces have 32 bits for each 4x4 pixels. Sizes are in blocks, `pitch` is in values.
bool HoldMaps(const Job& job, std::initializer_list<size_t> surfaces, uint32_t pitch, uint32_t across,
              uint32_t down) {
    return std::ranges::all_of(
        surfaces, [&](size_t surface) { return HoldsMap(job.Plane(surface), pitch, across, down); });
}
bool HoldMapsOf(const Job& job, std::initializer_list<size_t> surfaces, const HwSurface& luma,
                uint32_t pitch) {
    return HoldMaps(job, surfaces, pitch, (luma.width * luma.bytesPerElement + 3) / 4, (luma.height + 3) / 4);
}
/// Whether the quarter-size picture has two bytes for each block.
bool HoldsQuarter(const HwSurface& quarter, uint32_t across, uint32_t down) {
    return across <= quarter.GetPitchInFormat(HwFormat::R8G8) && down <= quarter.height;
}

/// Surfaces: luma, ranges, steps, quarter-size picture. Words: the maps' pitch; how much to look for banding.
Status FindRinging(const Job& job) {
    const HwSurface& luma = job.Plane(0);
    if (!HoldMapsOf(job, {1, 2}, luma, job.words[0]) ||
        !HoldsQuarter(job.Plane(3), (luma.width * luma.bytesPerElement + 3) / 4, (luma.height + 3) / 4))
        return Status::Failed;
    return DetectRinging(job.device, job.Plane(0), {job.Plane(1), job.Plane(2), job.words[0]}, job.Plane(3),
                         job.words[1]);
}
/// Surfaces: ranges, steps, blurred ranges, weights, limits, curve. Words: columns, rows, pitch, strength.
Status BlurMaps(const Job& job) {
    if (!HoldMaps(job, {0, 1, 2, 3, 4}, job.words[2], job.words[0], job.words[1])) return Status::Failed;
    RingingTable curve;
    const Status status = ReadNumbers(job[5], curve);
    if (status != Status::Ok) return status;
    return BlurRingingMaps(job.device, {job.Plane(0), job.Plane(1), job.words[2]},
                           {job.Plane(2), job.Plane(3), job.Plane(4)}, curve, job.words[0], job.words[1],
                           job.words[3]);
}
/// Surfaces: quarter-size picture, smoothed picture, ranges. Words: columns, rows, pitch.
Status SmoothSmall(const Job& job) {
    const uint32_t across = job.words[0], down = job.words[1];
    if (!HoldsQuarter(job.Plane(0), across, down) || !HoldMaps(job, {2}, job.words[2], across, down) ||
        !HoldMaps(job, {1}, job.Plane(1).GetPitchInFormat(HwFormat::R32F), across, down))
        return Status::Failed;
    return SmoothQuarter(job.device, job.Plane(0), job.Plane(1), job.Plane(2), job.words[0], job.words[1],
                         job.words[2]);
}
/// Surfaces: luma, result of `SmoothSmall`, target, dither, ranges, weights, limits. Words: pitch, strength.
Status TakeRingingAway(const Job& job) {
    const HwSurface& luma = job.Plane(0);
    if (!HoldMapsOf(job, {4, 5, 6}, luma, job.words[0]) ||
        !HoldMapsOf(job, {1}, luma, job.Plane(1).GetPitchInFormat(HwFormat::R32F)))
        return Status::Failed;
    RingingTable dither;
    const Status status = ReadNumbers(job[3], dither);
    if (status != Status::Ok) return status;
    return RemoveRinging(job.device, job.Plane(2), job.Plane(0), job.Plane(1),
                         {job.Plane(4), job.Plane(5), job.Plane(6)}, dither, job.words[0],
                         static_cast<float>(static_cast<int32_t>(job.words[1])));
}

/// Compares one field of each frame, to find pulldown. Surfaces: last frame, frame, next frame, counts.
Status CompareFields(const Job& job) {
    if (!HoldLuma(job, {1, 2}, job.Plane(0))) return Status::Failed;
    return MeasureFields(job.device, job.Plane(0), job.Plane(1), job.Plane(2), job.Plane(3), IsOdd(job));
}

constexpr JobRow kRestorationRows[] = {
    // job, number of surfaces, of words, function, needs (bytes of the word; a bit per surface with chroma)
    {Shader::EnhanceDetail, 2, 1, EnhanceDetail},
    {Shader::DenoiseWithHistory, 3, 1, DenoisePicture},
    {Shader::Denoise, 3, 1, DenoisePicture},
    {Shader::JoinSmallLuma, 4, 7, JoinSmall},
    {Shader::HalveLuma, 2, 2, Halve},
    {Shader::SmoothSmallLuma, 2, 2, Halve},
    {Shader::EnhanceDetailOld, 2, 1, EnhanceDetail},
    {Shader::FindSteps, 2, 0, FindSteps},
    {Shader::LimitSteps, 2, 0, LimitSteps},
    {Shader::SpreadField, 3, 1, Spread, {.wordBytes = 1}},
    {Shader::SpreadLargeField, 3, 1, Spread, {.wordBytes = 1}},
    {Shader::JoinFieldLuma, 11, 1, JoinFiveFields},
    {Shader::JoinLargeFieldLuma, 11, 1, JoinFiveFields},
    {Shader::JoinFieldChroma, 5, 1, JoinFieldChroma, {.wordBytes = 1, .chroma = 0b11101}},
    {Shader::CountFieldChanges, 3, 1, CountChanges, {.wordBytes = 1}},
    {Shader::CompareFrames, 3, 0, ComparePictures},
    {Shader::SumNoise, 4, 0, SumLines},
    {Shader::FindNoiseLevel, 2, 1, FindLevel},
    {Shader::DenoiseBlocks, 8, 4, FilterBlocks},
    {Shader::AverageBlocks, 4, 1, SumBlocks},
    {KernelJob::FindDetails, 4, 0, FindDetails},
    {KernelJob::FindFartherDetails, 5, 0, FindFartherDetails},
    {KernelJob::AddDetails, 5, 4, AddDetails},
    {KernelJob::FindFartherDetailsSmall, 5, 0, FindFartherDetails},
    {KernelJob::FindRinging, 4, 2, FindRinging},
    {KernelJob::BlurMaps, 6, 4, BlurMaps},
    {KernelJob::SmoothSmall, 3, 3, SmoothSmall},
    {KernelJob::TakeRingingAway, 7, 2, TakeRingingAway},
    {KernelJob::CompareFields, 4, 1, CompareFields, {.wordBytes = 1}},
};

}  // namespace

const std::span<const JobRow> kRestorationJobs = kRestorationRows;

}  // namespace mmd
