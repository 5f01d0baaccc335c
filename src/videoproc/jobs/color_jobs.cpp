#include "videoproc/features/enhance/chroma_remapper.h"
#include "videoproc/features/enhance/proc_amp.h"
#include "videoproc/jobs/job_checks.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/passes/plane_blit.h"

// Jobs that adjust colours. A job is a single step of video processing that developers' tools run by number,
// to see what one GPU program does. Surfaces: target, source and, for some, a table. The words are arguments.

namespace mmd {
namespace {

/// Adjusts plane `kPlane` (0: luma or packed video, 1: chroma). Words: brightness, contrast, hue, saturation.
template <size_t kPlane, auto kAdjust>
Status Adjust(const Job& job) {
    const HwSurface &target = job.Plane(0, kPlane), &source = job.Plane(1, kPlane);
    if (!HoldsPlane(target, source)) return Status::Failed;
    const ColorControls colors{job.Number(0), job.Number(1), job.Number(2), job.Number(3)};
    return kAdjust(target, source, WholeRect(source), WholeRect(source), colors);
}

/// Replaces chroma by entries of the table, `job[2]`, or makes whites bluer, or both.
Status Remap(const Job& job) {
    const HwSurface &target = job.Plane(0, 1), &source = job.Plane(1, 1);
    return RemapChroma(job.device, job.id.AsShader(), {target, source, *job[2].MainPlane(), job.Plane(1)},
                       WholeRect(source));
}

constexpr JobRow kColorRows[] = {
    // job, number of surfaces, of words, function, needs (a bit for each surface that must have chroma)
    {Shader::RemapChroma, 3, 0, Remap, {.chroma = 0b11}},
    {Shader::AdjustLuma, 2, 4, Adjust<0, AdjustLuma>},
    {Shader::AdjustChroma, 2, 4, Adjust<1, AdjustChroma>, {.chroma = 0b11}},
    {Shader::AdjustYuy2, 2, 4, Adjust<0, AdjustPackedPixels>},
    {Shader::TouchWhites, 3, 0, Remap, {.chroma = 0b11}},
    {Shader::RemapChromaAndWhites, 3, 0, Remap, {.chroma = 0b11}},
};

}  // namespace

const std::span<const JobRow> kColorJobs = kColorRows;

}  // namespace mmd
