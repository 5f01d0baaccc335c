#pragma once

#include <cstdint>

#include "gpu/instruments/perf_sections.h"

namespace mmd {

class GpuDevice;
class PerfMonitor;

/// Marks work as one of the sections that tools know by their numbers, 0 to 66.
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

/// Marks the work of one video-processing blit.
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
