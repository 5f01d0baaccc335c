#include "videoproc/jobs/job_executor.h"

#include <algorithm>

#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "services/trace.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/launchers/kernel_launch.h"
#include "videoproc/scaling/bicubic_scaler.h"

namespace mmd {
namespace {

using enum JobCondition;

bool Serves(const JobRow& row, const Job& job) {
    return row.id == job.id &&
           (row.condition == None || UsesKernels(job.device) == (row.condition == WithKernels));
}

const JobRow* FindRow(const Job& job) {
    for (const std::span<const JobRow>* const list : kJobLists) {
        const auto row =
            std::ranges::find_if(*list, [&](const JobRow& candidate) { return Serves(candidate, job); });
        if (row != list->end()) return &*row;
    }
    return nullptr;
}

}  // namespace

SurfaceRect Job::NumberRect(size_t word) const {
    return {Number(word + 2), Number(word), Number(word + 3), Number(word + 1)};
}

SurfaceRect Job::WholeNumberRect(size_t word) const {
    const auto at = [&](size_t index) {
        return static_cast<float>(static_cast<int32_t>(words[word + index]));
    };
    return {at(2), at(0), at(3), at(1)};
}

size_t CountJobWords(MmdDeviceBase& device, uint32_t id, size_t surfaces) {
    const JobRow* const row = FindRow({.device = device, .id = id, .surfaces = {}, .words = {}});
    return row ? row->CountWords(surfaces) : 0;
}

Status ExecuteJob(const Job& job) {
    const JobRow* const row = FindRow(job);
    if (!row) return Status::Failed;
    // Decode targets whose fields lie apart have no frame for a job to work on.
    const auto isUsable = [](VideoSurface* surface) { return surface && FindPlane(*surface, 0); };
    const bool hasSurfaces =
        row->surfaces == JobRow::kCounted ? !job.surfaces.empty() : job.surfaces.size() == row->surfaces;
    if (!hasSurfaces || job.words.size() < row->CountWords(job.surfaces.size()) ||
        !std::ranges::all_of(job.surfaces, isUsable)) {
        TracePoint(TraceCategory::VideoProcessing);
        return Status::Failed;
    }
    const SequenceWatch watch(job.device);
    const Status status = watch.Judge(row->run(job));
    if (status == Status::Ok) job.device.MainWriter()->SubmitAndTime();
    return status;
}

}  // namespace mmd
