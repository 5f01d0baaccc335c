#pragma once

#include <cstdint>

namespace mmd {

/// Tools see all GPU work in one row of numbers, the events: jobs that draw as well as compute kernels.
inline constexpr uint32_t kNoPerfEvent = 0xFFFFFFFF;

uint32_t PerfEventOfJob(uint32_t job);
uint32_t PerfEventOfKernel(uint32_t kernel);

/// Stands for all kernels among the jobs.
inline constexpr uint32_t kKernelJob = 203;
/// Whether a job or a kernel has the number.
bool IsPerfEvent(uint32_t event);

/// The sections of `PerfScope`.
inline constexpr uint32_t kPerfSections = 67;

}  // namespace mmd
