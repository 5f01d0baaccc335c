#pragma once

#include <cstdint>

#include "gpu/instruments/perf_monitor.h"
#include "module/device_base.h"

namespace mmd {

/// Marks work as one of the sections that tools know by their numbers, 0 to 66.
class PerfScope {
public:
    PerfScope(GpuDevice& device, uint32_t section) : monitor_(device.GetPerfMonitor()), section_(section) {
        monitor_.EnterSection(section_);
    }
    PerfScope(const PerfScope&) = delete;
    PerfScope& operator=(const PerfScope&) = delete;
    ~PerfScope() { monitor_.LeaveSection(section_); }

private:
    PerfMonitor& monitor_;
    const uint32_t section_;
};

/// Marks the work of one video-processing blit.
class PerfMarkerScope {
public:
    explicit PerfMarkerScope(GpuDevice& device) : monitor_(device.GetPerfMonitor()) { monitor_.BeginBlit(); }
    PerfMarkerScope(const PerfMarkerScope&) = delete;
    PerfMarkerScope& operator=(const PerfMarkerScope&) = delete;
    ~PerfMarkerScope() { monitor_.EndBlit(); }

private:
    PerfMonitor& monitor_;
};

}  // namespace mmd
