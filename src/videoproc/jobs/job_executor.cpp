#include "videoproc/jobs/job_executor.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <iterator>
#include <optional>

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

bool Holds(JobCondition condition, const Job& job) { return condition == None || UsesKernels(job.device); }
bool Serves(const JobRow& row, const Job& job) { return row.id == job.id && Holds(row.condition, job); }

const JobRow* FindRow(const Job& job) {
    for (const std::span<const JobRow>* const list : kJobLists) {
        const auto row =
            std::ranges::find_if(*list, [&](const JobRow& candidate) { return Serves(candidate, job); });
        if (row != list->end()) return &*row;
    }
    return nullptr;
}

/// Jobs that leave any further surfaces alone. All others want just as many as they use.
struct UncountedJobs {
    uint16_t first;
    uint16_t last;
    JobCondition condition;
};
constexpr UncountedJobs kUncounted[] = {
    {26, 27, WithKernels}, {46, 46, WithKernels}, {76, 81, None},   {168, 177, None},
    {194, 195, None},      {202, 202, None},      {355, 356, None},
};

/// The surfaces that a job uses, or none where there are too few or too many.
std::optional<std::span<VideoSurface* const>> UsedSurfaces(const JobRow& row, const Job& job) {
    const size_t given = job.surfaces.size();
    if (row.surfaces == JobRow::kCounted) {
        const size_t used = row.pictureWords != 0 ? size_t{job.words[1]} + 1 : given;
        return given != 0 && used <= given ? std::optional(job.surfaces.first(used)) : std::nullopt;
    }
    const bool isUncounted = std::ranges::any_of(kUncounted, [&](const UncountedJobs& jobs) {
        return jobs.first <= job.id && job.id <= jobs.last && Holds(jobs.condition, job);
    });
    if (given < row.surfaces || (given > row.surfaces && !isUncounted)) return std::nullopt;
    return job.surfaces.first(row.surfaces);
}

/// What programs read or write in a surface whatever the size of the picture.
struct LeastSize {
    uint16_t id;
    uint8_t surface;
    uint32_t bytes;
};
constexpr uint32_t kLevels = 256 * 4, kColors = 256 * 256 * 2, kSectors = 6 * 96, kSpectra = 128 * 256 * 8;
constexpr LeastSize kLeastSizes[] = {
    {55, 0, 3 * kLevels}, {56, 0, kLevels},   {56, 1, 3 * kLevels}, {57, 0, kLevels},
    {57, 1, kLevels},     {57, 2, kLevels},   {57, 3, kLevels},     {58, 0, kColors},
    {58, 1, kLevels},     {59, 2, kColors},   {59, 3, kColors},     {59, 4, 2 * kColors},
    {59, 5, kSectors},    {60, 0, kColors},   {60, 1, 2 * kColors}, {60, 2, kSectors},
    {88, 2, kLevels},     {92, 2, kLevels},   {106, 0, kLevels},    {107, 1, kLevels},
    {107, 3, kLevels},    {109, 0, kLevels},  {109, 1, kLevels},    {109, 3, 2 * kLevels + 4},
    {112, 0, kSpectra},   {113, 0, kSpectra}, {113, 1, kSpectra},   {114, 0, kLevels},
    {114, 1, kSpectra},   {193, 3, kLevels},  {193, 4, kLevels},    {193, 5, kLevels},
};

bool HaveRoom(const Job& job) {
    return std::ranges::all_of(kLeastSizes, [&](const LeastSize& least) {
        if (least.id != job.id) return true;
        const HwSurface& plane = *FindPlane(job[least.surface], 0);
        return uint64_t{plane.pitch} * plane.bytesPerElement * plane.height >= least.bytes;
    });
}

/// Jobs that are told by single bytes.
struct ShortBlock {
    uint16_t first;
    uint16_t last;
    uint8_t bytes;
};
constexpr ShortBlock kShortBlocks[] = {
    {1, 1, 3},   {3, 3, 3},   {5, 5, 2},     {9, 9, 2},     {22, 22, 3},   {28, 28, 2},
    {70, 70, 2}, {98, 99, 1}, {102, 103, 1}, {187, 187, 1}, {343, 346, 1},
};

/// Jobs whose words begin with the part to read and the place to write.
struct PlacedJobs {
    uint16_t first;
    uint16_t last;
    bool areWhole;  ///< the numbers
};
constexpr PlacedJobs kPlaced[] = {
    {21, 21, false}, {39, 41, false}, {168, 177, true}, {348, 348, true}, {355, 356, true},
};

/// Words may hold any number, but pixels are counted in integers. In a place smaller than a pixel, one pixel
/// would stand for any number of them.
bool HavePlaces(const Job& job) {
    const auto* const placed = std::ranges::find_if(
        kPlaced, [&](const PlacedJobs& jobs) { return jobs.first <= job.id && job.id <= jobs.last; });
    if (placed == std::end(kPlaced)) return true;
    const bool areWhole = placed->areWhole;
    const SurfaceRect from = areWhole ? job.WholeNumberRect(0) : job.NumberRect(0),
                      to = areWhole ? job.WholeNumberRect(4) : job.NumberRect(5);
    const auto isNear = [](float edge) {
        constexpr float kMost = 0x10000;  // wider than any surface
        return std::fabs(edge) <= kMost;
    };
    return std::ranges::all_of(
               std::array{from.left, from.top, from.right, from.bottom, to.left, to.top, to.right, to.bottom},
               isNear) &&
           std::fabs(to.right - to.left) >= 1 && std::fabs(to.bottom - to.top) >= 1;
}

/// Decode targets whose fields lie apart have no frame for a job to work on, and pictures of a single pixel
/// no chroma.
bool IsUsable(VideoSurface* surface) {
    if (!surface || !FindPlane(*surface, 0)) return false;
    for (size_t i = 0; i < SurfaceView::kPlanes; ++i)
        if (const HwSurface* const plane = FindPlane(*surface, i))
            if (plane->width == 0 || plane->height == 0) return false;
    return true;
}

Status RunRow(const JobRow& row, const Job& job) {
    const bool hasWords = job.words.size() >= row.words;
    const auto surfaces = hasWords ? UsedSurfaces(row, job) : std::nullopt;
    if (!surfaces || job.words.size() < row.words + (surfaces->size() - 1) * row.pictureWords ||
        !std::ranges::all_of(*surfaces, IsUsable) || !HaveRoom(job) || !HavePlaces(job)) {
        TracePoint(TraceCategory::Jobs);
        return Status::Failed;
    }
    const SequenceWatch watch(job.device);
    const Status status = row.run({job.device, job.id, *surfaces, job.words});
    // Also what came before a failure, since it names surfaces that may go.
    job.device.MainWriter()->SubmitAndTime();
    return watch.Judge(status);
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

size_t CountJobWords(MmdDeviceBase& device, uint32_t id, size_t surfaces, const void* words) {
    const JobRow* const row = FindRow({.device = device, .id = id, .surfaces = {}, .words = {}});
    if (!row) return 0;
    if (row->pictureWords == 0 || surfaces == 0) return row->words;
    std::array<uint32_t, 2> first;
    std::memcpy(first.data(), words, sizeof(first));
    return row->words + std::min<size_t>(first[1], surfaces - 1) * row->pictureWords;
}

size_t ShortBlockBytes(uint32_t id) {
    const auto* const block = std::ranges::find_if(
        kShortBlocks, [id](const ShortBlock& jobs) { return jobs.first <= id && id <= jobs.last; });
    return block != std::end(kShortBlocks) ? block->bytes : 0;
}

Status ExecuteJob(const Job& job) {
    const JobRow* const row = FindRow(job);
    if (!row) return Status::Failed;
    const Status status = RunRow(*row, job);
    if (row->tell && job.words.size() >= row->words) row->tell(job);
    return status;
}

}  // namespace mmd
