#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "mmd/power_records.h"
#include "services/status.h"

namespace mmd {

class DriverEscapes;
class GpuDevice;
struct EngineClocks;
struct EngineLevelLimits;

/// Asks the kernel-mode driver what its power management can do. Returns the driver's four values, whose
/// meaning depends on `capability`, or nothing if it refuses.
std::optional<std::array<uint32_t, 4>> QueryPowerCapability(DriverEscapes& driver,
                                                            PowerCapability capability);

/// Whether the kernel-mode driver accepts clock requests. Others only know power levels of the decode engine.
bool QueryPowerEscapeSupport(DriverEscapes& driver);

/// Whether `DecodePowerQueue` requests clocks for whole engines, and nothing is requested for their contexts.
/// The name of the setting, `Cm_EnableContextBasedPowerManagement`, says the opposite.
bool RequestsClocksOfEngines(const GpuDevice& device);
/// Requests the lowest clocks that one context of an engine may run with. `handle` is the driver's handle of
/// the context's power state: 0 creates one, and is replaced by its handle. Does nothing if
/// `RequestsClocksOfEngines`.
Status RequestContextPowerState(GpuDevice& device, const EngineClocks& clocks, uint32_t& handle);
/// Like `RequestContextPowerState`, but requests lower and upper limits (a "power floor").
Status RequestContextPowerLimits(GpuDevice& device, const EngineLevelLimits& limits, uint32_t& handle);

}  // namespace mmd
