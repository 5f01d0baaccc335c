#include <algorithm>
#include <array>

#include "videoproc/features/enhance/fields/deint_pass.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {
namespace {

const HwSurface* FieldPlane(const Job& job, size_t surface, bool isOdd, size_t plane) {
    const SurfaceView* const field =
        job[surface].GetPlane(isOdd ? PlaneRole::BottomField : PlaneRole::TopField);
    return field ? field->GetPlaneResource(plane) : nullptr;
}

/// What the first word tells.
struct FieldSwitches {
    bool isOdd;      ///< the present field
    bool intoFrame;  ///< which is written as a whole, not field by field
};

/// Kernels want a new map behind the last one. Draws change it in place; most of them have a map for each
/// field, and take neighbours that lie on the lines of the present field.
void FindNeighbours(const Job& job, DeintProgram program, size_t plane, const FieldSwitches& switches,
                    bool draws, DeintPlanes& planes) {
    const auto& [isOdd, intoFrame] = switches;
    const bool byEdges = program == DeintProgram::Edges;
    const bool onOwnLines = draws && UsesMaps(program) && (intoFrame || !byEdges);
    planes.previous = FieldPlane(job, 1, isOdd == onOwnLines, plane);
    if (!UsesMaps(program)) return;
    planes.next = FieldPlane(job, 3, isOdd == onOwnLines, plane);
    const HwSurface* const map = FindPlane(job[4], intoFrame ? plane : 0);
    planes.maps = {map, map};
    planes.newMap = draws ? map : FindPlane(job[5], 0);
    if (!draws || intoFrame || byEdges) return;
    planes.maps = {FieldPlane(job, 4, !isOdd, plane), FieldPlane(job, 4, isOdd, plane)};
    planes.newMap = planes.maps[0];
}

/// The surfaces are the frame, the fields before, now and next, a map of motion and the new map; simpler
/// programs have fewer.
Status RunPlane(const Job& job, DeintProgram program, bool isKernelJob, size_t plane) {
    const FieldSwitches switches{(job.words[0] & 0xFF) != 0, !isKernelJob && (job.words[0] >> 8 & 0xFF) != 0};
    const auto& [isOdd, intoFrame] = switches;
    // Some have no kernel that tools could ask for by this number.
    const bool draws =
        !isKernelJob && (intoFrame || program == DeintProgram::UpdateMotion || !UsesKernels(job.device));
    DeintPlanes planes{.present = FieldPlane(job, program == DeintProgram::Bob ? 1 : 2, isOdd, plane)};
    if (program != DeintProgram::Bob) FindNeighbours(job, program, plane, switches, draws, planes);
    if (intoFrame) {
        planes.frame = FindPlane(job[0], plane);
    } else {
        planes.missing = FieldPlane(job, 0, !isOdd, plane);
        planes.own = FieldPlane(job, 0, isOdd, plane);
    }
    if (!planes.present) return Status::Failed;
    // Of an odd number of lines the upper field has one more, and of a single one the lower field has none.
    const HwSurface& field = *planes.present;
    const auto fits = [&field](const HwSurface* used) {
        return !used || (used->width * used->bytesPerElement >= field.width * field.bytesPerElement &&
                         used->height != 0 && used->height + 1 >= field.height);
    };
    const std::array all{planes.present, planes.previous, planes.next, planes.maps[0], planes.maps[1],
                         planes.newMap,  planes.missing,  planes.own,  planes.frame};
    if (!std::ranges::all_of(all, fits)) return Status::Failed;
    const FieldArea area{WholeRect(field)};
    return (draws ? DrawDeintProgram : RunDeintKernel)(job.device, program, planes, area, isOdd);
}

/// Tools learn from the third byte that the device works with kernels, which want other maps. It tells so
/// also with a whole frame, though that is drawn.
void TellOfKernels(const Job& job) {
    constexpr uint32_t kByte = 0xFF0000, kByKernels = 0x10000;
    if (UsesKernels(job.device)) job.words[0] = (job.words[0] & ~kByte) | kByKernels;
}

template <DeintProgram Program, bool IsKernelJob = false>
Status Deinterlace(const Job& job) {
    const Status status = RunPlane(job, Program, IsKernelJob, Program == DeintProgram::MotionChroma ? 1 : 0);
    const bool hasChroma = Program == DeintProgram::Previous && FindPlane(job[0], 1);
    return status == Status::Ok && hasChroma ? RunPlane(job, Program, IsKernelJob, 1) : status;
}

constexpr JobRow kFieldJobRows[] = {
    {Shader::DeintMotion, 6, 1, Deinterlace<DeintProgram::Motion>, {.bytes = 3}, TellOfKernels},
    {Shader::DeintMotionChroma, 6, 1, Deinterlace<DeintProgram::MotionChroma>, {.bytes = 3}, TellOfKernels},
    {Shader::Bob, 2, 1, Deinterlace<DeintProgram::Bob>, {.bytes = 2}},
    {Shader::DeintEdges, 6, 1, Deinterlace<DeintProgram::Edges>, {.bytes = 3}, TellOfKernels},
    {Shader::DeintPrevious, 3, 1, Deinterlace<DeintProgram::Previous>, {.bytes = 2}},
    {Shader::UpdateMotionMap, 5, 1, Deinterlace<DeintProgram::UpdateMotion>, {.bytes = 2}},
    {KernelJob::Bob, 2, 1, Deinterlace<DeintProgram::Bob, true>, {.bytes = 1}},
    {KernelJob::DeintMotionChroma, 6, 1, Deinterlace<DeintProgram::MotionChroma, true>, {.bytes = 1}},
    {KernelJob::UpdateMotionMap, 6, 1, Deinterlace<DeintProgram::UpdateMotion, true>, {.bytes = 1}},
    {KernelJob::DeintEdges, 6, 1, Deinterlace<DeintProgram::Edges, true>, {.bytes = 1}},
};

}  // namespace

const std::span<const JobRow> kDeinterlacingJobs = kFieldJobRows;

}  // namespace mmd
