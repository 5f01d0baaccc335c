/*
 * Ties begin and end calls on the device's monitor to C++ scopes, so an early return or exception
 * still ends what the constructor began.
 */
#include "gpu/instruments/perf_scope.h"

#include "gpu/instruments/perf_monitor.h"
#include "module/device_base.h"

namespace mmd {

PerfScope::PerfScope(GpuDevice& device, uint32_t section)
    : monitor_(device.GetPerfMonitor()), section_(section) {
    monitor_.EnterSection(section_);
}
// Passes the number kept since entry, so both calls name the same section.
PerfScope::~PerfScope() { monitor_.LeaveSection(section_); }

PerfMarkerScope::PerfMarkerScope(GpuDevice& device) : monitor_(device.GetPerfMonitor()) {
    monitor_.BeginBlit();
}
PerfMarkerScope::~PerfMarkerScope() { monitor_.EndBlit(); }

}  // namespace mmd
