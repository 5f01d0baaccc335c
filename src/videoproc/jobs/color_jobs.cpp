#include "videoproc/features/enhance/chroma_remapper.h"
#include "videoproc/features/enhance/proc_amp.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/jobs/job_room.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/surface_blit.h"

// Adjusted colours.

namespace mmd {
namespace {

using enum JobCondition;

template <size_t kPlane, auto kAdjust>
Status Adjust(const Job& job) {
    const HwSurface *const target = FindPlane(job[0], kPlane), *const source = FindPlane(job[1], kPlane);
    if (!target || !source || !HoldsPlane(*target, *source)) return Status::Failed;
    const ColorControls colors{job.Number(0), job.Number(1), job.Number(2), job.Number(3)};
    return kAdjust(*target, *source, WholeRect(*source), WholeRect(*source), colors);
}

/// The table comes third.
Status Remap(const Job& job) {
    const HwSurface *const target = FindPlane(job[0], 1), *const source = FindPlane(job[1], 1);
    if (!target || !source) return Status::Failed;
    return RemapChroma(job.device, job.id.AsShader(),
                       {*target, *source, *job[2].MainPlane(), *FindPlane(job[1], 0)}, WholeRect(*source));
}

constexpr JobRow kColorRows[] = {
    {Shader::RemapChroma, None, 3, 0, Remap},
    {Shader::AdjustLuma, None, 2, 4, Adjust<0, AdjustLuma>},
    {Shader::AdjustChroma, None, 2, 4, Adjust<1, AdjustChroma>},
    {Shader::AdjustYuy2, None, 2, 4, Adjust<0, AdjustPackedPixels>},
    {Shader::TouchWhites, None, 3, 0, Remap},
    {Shader::RemapChromaAndWhites, None, 3, 0, Remap},
};

}  // namespace

const std::span<const JobRow> kColorJobs = kColorRows;

}  // namespace mmd
