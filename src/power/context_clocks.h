#pragma once

#include <cstdint>

#include "services/status.h"

namespace mmd {

class GpuDevice;
enum class EngineKind : uint32_t;

/// A device's front end: Direct3D 9 or Direct3D 11 (`Dxx`). They request different clocks for some engines.
enum class ClockRules : uint8_t { Dx9, Dxx };

/// Requests the clocks that an engine needs from the kernel-mode driver, once the engine's context exists. If
/// the driver doesn't report current clocks that matter, Direct3D 11 fails; Direct3D 9 takes them for 0.
Status RequestContextClocks(GpuDevice& device, EngineKind engine, ClockRules rules);

}  // namespace mmd
