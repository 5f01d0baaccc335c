#include <algorithm>
#include <array>
#include <utility>

#include "module/adapter_core.h"
#include "module/device_base.h"
#include "services/settings.h"
#include "videoproc/features/enhance/deint_pass.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/scaling/bicubic_scaler.h"

namespace mmd {
namespace {

/// Jobs whose number is that of a drawn program, and those of kernels.
constexpr std::pair<uint32_t, DeintProgram> kFieldPrograms[] = {
    {1, DeintProgram::MA2},     {3, DeintProgram::MA2UV},   {5, DeintProgram::Bob},
    {22, DeintProgram::CAF7Y},  {28, DeintProgram::MA1},    {70, DeintProgram::UpdateMotion},
    {343, DeintProgram::Bob},   {344, DeintProgram::MA2UV}, {345, DeintProgram::UpdateMotion},
    {346, DeintProgram::CAF7Y},
};
constexpr uint32_t kFirstKernelJob = 343;

const HwSurface* FieldPlane(const Job& job, size_t surface, bool isOdd, size_t plane) {
    const SurfaceView* const field =
        job[surface].GetPlane(isOdd ? PlaneRole::BottomField : PlaneRole::TopField);
    return field ? field->GetPlaneResource(plane) : nullptr;
}

/// The surfaces are the frame, the fields before, now and next, a map of motion and the new map; simpler
/// programs have fewer. The first word holds two switches: whether the present field is odd, and whether the
/// frame is written as a whole.
Status RunPlane(const Job& job, DeintProgram program, size_t plane) {
    const bool isOdd = (job.words[0] & 0xFF) != 0;
    const bool intoFrame = job.id < kFirstKernelJob && (job.words[0] >> 8 & 0xFF) != 0;
    const size_t count = job.surfaces.size(), present = program == DeintProgram::Bob ? 1 : 2;
    DeintPlanes planes{.present = FieldPlane(job, present, isOdd, plane)};
    if (program != DeintProgram::Bob) planes.previous = FieldPlane(job, 1, !isOdd, plane);
    if (count > 4) {
        const HwSurface* const map = FindPlane(job[4], 0);
        planes.next = FieldPlane(job, 3, !isOdd, plane);
        planes.maps = {map, map};
        planes.newMap = count > 5 && !intoFrame ? FindPlane(job[5], 0) : map;
    }
    if (intoFrame) {
        planes.frame = FindPlane(job[0], plane);
    } else {
        planes.missing = FieldPlane(job, 0, !isOdd, plane);
        planes.own = FieldPlane(job, 0, isOdd, plane);
    }
    if (!planes.present) return Status::Failed;
    // Of an odd number of lines the upper field has one more.
    const HwSurface& field = *planes.present;
    const auto fits = [&field](const HwSurface* other) {
        return !other || (other->width * other->bytesPerElement >= field.width * field.bytesPerElement &&
                          other->height + 1 >= field.height);
    };
    const std::array others{planes.previous, planes.next, planes.maps[0], planes.newMap,
                            planes.missing,  planes.own,  planes.frame};
    if (!std::ranges::all_of(others, fits)) return Status::Failed;
    const FieldArea area{
        {0, 0, static_cast<float>(planes.present->width), static_cast<float>(planes.present->height)}};
    const auto run = job.id < kFirstKernelJob ? RunDeintProgram : RunDeintKernel;
    return run(job.device, program, planes, area, isOdd);
}

/// Tools learn from the third byte that kernels do the work, which want other maps.
void TellOfKernels(const Job& job) {
    constexpr std::array kTellingJobs{1u, 3u, 22u};
    constexpr uint32_t kByKernels = 0x10000;
    if (std::ranges::find(kTellingJobs, job.id) != kTellingJobs.end() &&
        job.device.Adapter().GetSettings().GetValue(Setting::EnableOCLShaders) == 1)
        job.words[0] |= kByKernels;
}

Status Deinterlace(const Job& job) {
    TellOfKernels(job);
    const DeintProgram program =
        std::ranges::find(kFieldPrograms, job.id, &std::pair<uint32_t, DeintProgram>::first)->second;
    const Status status = RunPlane(job, program, program == DeintProgram::MA2UV ? 1 : 0);
    const bool hasChroma = program == DeintProgram::MA1 && FindPlane(job[0], 1);
    return status == Status::Ok && hasChroma ? RunPlane(job, program, 1) : status;
}

constexpr JobRow kFieldJobRows[] = {
    {1, JobCondition::None, 6, 1, Deinterlace},   {3, JobCondition::None, 6, 1, Deinterlace},
    {5, JobCondition::None, 2, 1, Deinterlace},   {22, JobCondition::None, 6, 1, Deinterlace},
    {28, JobCondition::None, 3, 1, Deinterlace},  {70, JobCondition::None, 5, 1, Deinterlace},
    {343, JobCondition::None, 2, 1, Deinterlace}, {344, JobCondition::None, 6, 1, Deinterlace},
    {345, JobCondition::None, 6, 1, Deinterlace}, {346, JobCondition::None, 6, 1, Deinterlace},
};

}  // namespace

const std::span<const JobRow> kDeinterlacingJobs = kFieldJobRows;

}  // namespace mmd
