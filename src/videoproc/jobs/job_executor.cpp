#include "videoproc/jobs/job_executor.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <optional>

#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "services/trace.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {
namespace {

const JobRow* FindRow(JobId id) {
    for (const std::span<const JobRow>* const list : kJobLists) {
        const auto row = std::ranges::find(*list, id, &JobRow::id);
        if (row != list->end()) return &*row;
    }
    return nullptr;
}
/// Returns how many words the job needs on this GPU.
size_t WordsFor(const JobRow& row, const Job& job) {
    return row.needs.kernelWords != 0 && UsesKernels(job.device) ? row.needs.kernelWords : row.words;
}

/// Returns those of the tool's surfaces that the job uses, or nothing if there are too few or too many.
std::optional<std::span<VideoSurface* const>> UsedSurfaces(const JobRow& row, const Job& job) {
    const size_t given = job.surfaces.size();
    if (row.surfaces == JobRow::kAny) {
        const size_t used = row.needs.streamWords != 0 ? size_t{job.words[1]} + 1 : given;  // 1: the target
        return given != 0 && used <= given ? std::optional(job.surfaces.first(used)) : std::nullopt;
    }
    const bool ignoresMore = row.needs.moreSurfaces == MoreSurfaces::IgnoredWithKernels
                                 ? UsesKernels(job.device)
                                 : row.needs.moreSurfaces == MoreSurfaces::Ignored;
    if (given < row.surfaces || (given > row.surfaces && !ignoresMore)) return std::nullopt;
    return job.surfaces.first(row.surfaces);
}

/// Whether all surfaces that need a chroma plane have one.
bool HaveChroma(const JobRow& row, std::span<VideoSurface* const> surfaces) {
    for (size_t i = 0; i < surfaces.size() && row.needs.chroma >> i != 0; ++i)
        if ((row.needs.chroma >> i & 1) != 0 && !FindPlane(*surfaces[i], 1)) return false;
    return true;
}
/// Whether surfaces that are plain memory are as large as the job's program expects.
bool HaveMemory(const JobRow& row, const Job& job) {
    return std::ranges::all_of(row.needs.memory, [&](const JobNeeds::Memory& memory) {
        if (memory.bytes == 0) return true;
        const HwSurface& plane = *FindPlane(job[memory.surface], 0);
        return uint64_t{plane.pitch} * plane.bytesPerElement * plane.height >= memory.bytes;
    });
}

/// Whether rectangles can be used. Tools may give any: huge edges would overflow, tiny targets scale hugely.
bool AreRectsValid(const JobRow& row, const Job& job) {
    if (row.needs.rects == JobRects::None) return true;
    const bool areWhole = row.needs.rects == JobRects::WholeNumbers;
    const SurfaceRect from = areWhole ? job.WholeNumberRect(0) : job.NumberRect(0),
                      to = areWhole ? job.WholeNumberRect(4) : job.NumberRect(5);  // word 4 is reserved
    const auto isNear = [](float edge) {
        constexpr float kMost = 0x10000;  // wider than any surface
        return std::fabs(edge) <= kMost;
    };
    return std::ranges::all_of(
               std::array{from.left, from.top, from.right, from.bottom, to.left, to.top, to.right, to.bottom},
               isNear) &&
           std::fabs(to.right - to.left) >= 1 && std::fabs(to.bottom - to.top) >= 1;
}

/// Checks what the tool gives against `row`, runs the job, and submits its commands.
Status RunRow(const JobRow& row, const Job& job) {
    const size_t words = WordsFor(row, job);
    const auto surfaces = job.words.size() >= words ? UsedSurfaces(row, job) : std::nullopt;
    if (!surfaces || job.words.size() < words + (surfaces->size() - 1) * row.needs.streamWords ||
        !std::ranges::all_of(*surfaces, IsUsable) || !HaveChroma(row, *surfaces) || !HaveMemory(row, job) ||
        !AreRectsValid(row, job)) {
        TraceFailure(TraceCategory::Jobs);
        return Status::Failed;
    }
    const CommandLossWatch watch;  // `FailIfLost` returns `Failed` if commands don't get to the GPU
    const Status status = row.run({job.device, job.id, *surfaces, job.words});
    // Commands are submitted even after a failure, as they reference surfaces that the tool may release next.
    // This doesn't wait for the GPU: a tool that wants the result locks the surface, which does.
    job.device.MainWriter()->SubmitCommitted();
    return watch.FailIfLost(status);
}

}  // namespace

bool IsUsable(VideoSurface* surface) {
    if (!surface || !FindPlane(*surface, 0)) return false;
    for (size_t i = 0; i < SurfaceView::kPlanes; ++i)
        if (const HwSurface* const plane = FindPlane(*surface, i))
            if (plane->width == 0 || plane->height == 0 || plane->bytesPerElement == 0) return false;
    return true;
}

SurfaceRect Job::NumberRect(size_t word) const {
    return {Number(word + 2), Number(word), Number(word + 3), Number(word + 1)};
}

HwSurface& Job::Plane(size_t surface, size_t plane) const { return *FindPlane(*surfaces[surface], plane); }

SurfaceRect Job::WholeNumberRect(size_t word) const {
    const auto at = [&](size_t index) {
        return static_cast<float>(static_cast<int32_t>(words[word + index]));
    };
    return {at(2), at(0), at(3), at(1)};
}

/// Jobs that compose pictures need more words for each of them, whose number is the second word.
size_t CountJobWords(JobId id, size_t surfaces, const void* words) {
    const JobRow* const row = FindRow(id);
    if (!row) return 0;
    const size_t more = row->needs.streamWords;
    if (more == 0 || surfaces == 0) return row->words;
    std::array<uint32_t, 2> first;
    std::memcpy(first.data(), words, sizeof(first));
    return row->words + std::min<size_t>(first[1], surfaces - 1) * more;
}

size_t CountWordBytes(JobId id) {
    const JobRow* const row = FindRow(id);
    return row ? row->needs.wordBytes : 0;
}

Status ExecuteJob(const Job& job) {
    const JobRow* const row = FindRow(job.id);
    if (!row) return Status::Failed;
    const Status status = RunRow(*row, job);
    if (row->answer && job.words.size() >= row->words) row->answer(job);
    return status;
}

}  // namespace mmd
