#pragma once

#include <cstdint>

#include "services/status.h"

namespace mmd {

class GpuDevice;
enum class EngineKind : uint32_t;

/// The hosts' devices ask for other clocks for some encoders.
enum class ClockRules : uint8_t { Dx9, Dxx };

/// Asks the driver for the clocks that an engine needs, once its context exists. Only devices of Direct3D 11
/// insist on an answer to how high the clocks are.
Status RequestContextClocks(GpuDevice& device, EngineKind engine, ClockRules rules);

}  // namespace mmd
