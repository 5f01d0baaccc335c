#pragma once

#include <cstdint>

#include "gpu/instruments/perf_sections.h"

namespace mmd {

class GpuDevice;
class PerfMonitor;

/// Marks the work during its lifetime as a section, by a constant of `perf_section`.
class PerfScope {
public:
    PerfScope(GpuDevice& device, uint32_t section);
    PerfScope(const PerfScope&) = delete;
    PerfScope& operator=(const PerfScope&) = delete;
    ~PerfScope();

private:
    PerfMonitor& monitor_;
    const uint32_t section_;
};

/// Marks the work during its lifetime as one blit of a video processor.
class PerfMarkerScope {
public:
    explicit PerfMarkerScope(GpuDevice& device);
    PerfMarkerScope(const PerfMarkerScope&) = delete;
    PerfMarkerScope& operator=(const PerfMarkerScope&) = delete;
    ~PerfMarkerScope();

private:
    PerfMonitor& monitor_;
};

}  // namespace mmd
