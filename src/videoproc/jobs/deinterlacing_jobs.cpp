#include <algorithm>
#include <array>

#include "videoproc/features/enhance/fields/deint_pass.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/passes/plane_blit.h"

// Jobs that deinterlace one field: single steps of video processing that developers' tools run by number.
// Their surfaces are the target frame, the frames with the previous, the present and the next field, a map of
// motion and, for kernels, the new map. Simpler programs have fewer surfaces.

namespace mmd {
namespace {

/// Returns a plane with the odd or the even lines of a surface; null if it has no such field.
const HwSurface* FieldPlane(const Job& job, size_t surface, bool isOdd, size_t plane) {
    const SurfaceView* const field =
        job[surface].GetPlane(isOdd ? PlaneRole::BottomField : PlaneRole::TopField);
    return field ? field->GetPlaneResource(plane) : nullptr;
}

/// The flags in the first word, a byte each.
struct FieldSwitches {
    bool isOdd;      ///< the present field has the odd lines
    bool intoFrame;  ///< the shader writes whole frames instead of two fields
};

/// Fills in neighbouring fields and maps of motion, as the program expects them:
///
///                                  lines of the neighbours    map of motion (`job[4]`)
///     kernels                      the missing ones           a whole one; `job[5]` gets the new map
///     shaders that write a frame   the present field's        a whole one, changed in place
///     `Edges` for fields           the missing ones           a whole one, changed in place
///     other shaders with maps      the present field's        one in each field; one of them is changed
void FindNeighbours(const Job& job, DeintProgram program, size_t plane, const FieldSwitches& switches,
                    bool draws, DeintPlanes& planes) {
    const auto& [isOdd, intoFrame] = switches;
    const bool byEdges = program == DeintProgram::Edges;
    const bool onOwnLines = draws && UsesMotionMaps(program) && (intoFrame || !byEdges);
    planes.previous = FieldPlane(job, 1, isOdd == onOwnLines, plane);
    if (!UsesMotionMaps(program)) return;
    planes.next = FieldPlane(job, 3, isOdd == onOwnLines, plane);
    const HwSurface* const map = FindPlane(job[4], intoFrame ? plane : 0);
    planes.maps = {map, map};
    planes.newMap = draws ? map : FindPlane(job[5], 0);
    if (!draws || intoFrame || byEdges) return;
    planes.maps = {FieldPlane(job, 4, !isOdd, plane), FieldPlane(job, 4, isOdd, plane)};
    planes.newMap = planes.maps[0];
}

/// Deinterlaces one plane.
Status RunPlane(const Job& job, DeintProgram program, bool isKernelJob, size_t plane) {
    const FieldSwitches switches{(job.words[0] & 0xFF) != 0, !isKernelJob && (job.words[0] >> 8 & 0xFF) != 0};
    const auto& [isOdd, intoFrame] = switches;
    // Jobs that are named after a shader run a kernel on GPUs that use these, except where there is none.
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
    // All planes have to be as large as the field, or one line lower: of an odd number of lines, the upper
    // field has one more. If the frame has a single line, the lower field has none, and can't be used.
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

/// Tells the tool in the word's third byte whether the device uses kernels, as their maps of motion differ.
void AnswerByKernels(const Job& job) {
    constexpr uint32_t kByte = 0xFF0000, kByKernels = 0x10000;
    if (UsesKernels(job.device)) job.words[0] = (job.words[0] & ~kByte) | kByKernels;
}

/// Deinterlaces luma, chroma (`MotionChroma`), or both (`Previous`, as the only job for this program).
/// `IsKernelJob`: the job is named after a kernel, not after a shader.
template <DeintProgram Program, bool IsKernelJob = false>
Status Deinterlace(const Job& job) {
    const Status status = RunPlane(job, Program, IsKernelJob, Program == DeintProgram::MotionChroma ? 1 : 0);
    const bool hasChroma = Program == DeintProgram::Previous && FindPlane(job[0], 1);
    return status == Status::Ok && hasChroma ? RunPlane(job, Program, IsKernelJob, 1) : status;
}

using enum DeintProgram;
constexpr JobRow kFieldJobRows[] = {
    // job, number of surfaces, of words, function (`true`: named after a kernel), bytes of the word, answer
    {Shader::DeintMotion, 6, 1, Deinterlace<Motion>, {.wordBytes = 3}, AnswerByKernels},
    {Shader::DeintMotionChroma, 6, 1, Deinterlace<MotionChroma>, {.wordBytes = 3}, AnswerByKernels},
    {Shader::Bob, 2, 1, Deinterlace<Bob>, {.wordBytes = 2}},
    {Shader::DeintEdges, 6, 1, Deinterlace<Edges>, {.wordBytes = 3}, AnswerByKernels},
    {Shader::DeintPrevious, 3, 1, Deinterlace<Previous>, {.wordBytes = 2}},
    {Shader::UpdateMotionMap, 5, 1, Deinterlace<UpdateMotion>, {.wordBytes = 2}},
    {KernelJob::Bob, 2, 1, Deinterlace<Bob, true>, {.wordBytes = 1}},
    {KernelJob::DeintMotionChroma, 6, 1, Deinterlace<MotionChroma, true>, {.wordBytes = 1}},
    {KernelJob::UpdateMotionMap, 6, 1, Deinterlace<UpdateMotion, true>, {.wordBytes = 1}},
    {KernelJob::DeintEdges, 6, 1, Deinterlace<Edges, true>, {.wordBytes = 1}},
};

}  // namespace

const std::span<const JobRow> kDeinterlacingJobs = kFieldJobRows;

}  // namespace mmd
