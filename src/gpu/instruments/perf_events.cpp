#include "gpu/instruments/perf_events.h"

#include <algorithm>
#include <span>

namespace mmd {
namespace {

/// Jobs or kernels with the numbers `first` to `last`, whose events have successive numbers from `event` on.
struct Range {
    uint32_t first;
    uint32_t last;
    uint32_t event;
};

// Columns: first and last number, and the event of the first one. Other jobs and kernels have no event.
constexpr Range kJobs[] = {
    {1, 56, 1},      {57, 57, 279},   {58, 88, 57},    {89, 89, 280},   {90, 108, 88},   {109, 109, 278},
    {110, 113, 107}, {114, 114, 210}, {115, 132, 112}, {133, 134, 208}, {135, 151, 211}, {152, 156, 229},
    {157, 157, 236}, {158, 159, 234}, {160, 160, 228}, {161, 166, 237}, {167, 167, 277}, {168, 177, 267},
    {188, 193, 308}, {194, 195, 315}, {198, 198, 317}, {199, 200, 336}, {202, 202, 318}, {204, 279, 131},
    {280, 281, 243}, {282, 282, 207}, {342, 342, 314},
};
constexpr Range kKernels[] = {
    {1, 1, 261},    {2, 5, 245},     {6, 10, 262},    {11, 15, 249},   {16, 16, 260},   {17, 22, 254},
    {23, 27, 281},  {28, 28, 290},   {29, 32, 286},   {33, 49, 291},   {52, 60, 319},   {66, 66, 328},
    {67, 102, 346}, {103, 109, 329}, {142, 147, 338}, {152, 153, 382}, {164, 165, 344},
};

uint32_t EventOf(std::span<const Range> ranges, uint32_t id) {
    const auto range =
        std::ranges::find_if(ranges, [&](const Range& r) { return id >= r.first && id <= r.last; });
    return range != ranges.end() ? range->event + (id - range->first) : kNoPerfEvent;
}

/// Whether a range has the event. The difference is unsigned: an event before the range gives a huge one.
bool HasEvent(std::span<const Range> ranges, uint32_t event) {
    return std::ranges::any_of(ranges, [&](const Range& r) { return event - r.event <= r.last - r.first; });
}

}  // namespace

uint32_t PerfEventOfJob(uint32_t job) { return EventOf(kJobs, job); }
uint32_t PerfEventOfKernel(uint32_t kernel) { return EventOf(kKernels, kernel); }

bool IsPerfEvent(uint32_t event) { return HasEvent(kJobs, event) || HasEvent(kKernels, event); }

}  // namespace mmd
