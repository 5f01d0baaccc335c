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

/// The driver's four words on a capability; empty when it refuses.
std::optional<std::array<uint32_t, 4>> QueryPowerCapability(DriverEscapes& driver,
                                                            PowerCapability capability);

bool QueryPowerEscapeSupport(DriverEscapes& driver);

/// Asks for the clocks of one engine context. Its power state is made with the first request, whose `handle`
/// is 0. Nothing happens while the settings let clocks be requested engine by engine.
Status RequestContextPowerState(GpuDevice& device, const EngineClocks& clocks, uint32_t& handle);
/// The same for bounds of clocks and units.
Status RequestContextPowerFloor(GpuDevice& device, const EngineLevelLimits& limits, uint32_t& handle);

}  // namespace mmd
