#pragma once

#include <cstdint>

namespace mmd {

/// Tools identify all GPU work by event numbers, whether it is a job that draws or a compute kernel. This is
/// the event of other work.
inline constexpr uint32_t kNoPerfEvent = 0xFFFFFFFF;

/// Return the event of a job or a kernel, or `kNoPerfEvent` if tools don't know it.
uint32_t PerfEventOfJob(uint32_t job);
uint32_t PerfEventOfKernel(uint32_t kernel);

/// The number under which `PerfMonitor` reports all kernels as jobs.
inline constexpr uint32_t kKernelJob = 203;
/// Whether the number is the event of a job or a kernel.
bool IsPerfEvent(uint32_t event);

/// How many sections `PerfScope` can mark (perf_sections.h).
inline constexpr uint32_t kPerfSections = 67;

}  // namespace mmd
