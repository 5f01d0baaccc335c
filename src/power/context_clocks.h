#pragma once

#include <cstdint>

namespace mmd {

class MmdDeviceBase;
enum class EngineKind : uint32_t;

/// The hosts' devices ask for other clocks for some encoders.
enum class ClockRules : uint8_t { Dx9, Dxx };

/// Asks the driver for the clocks that an engine needs, once its context exists.
void RequestContextClocks(MmdDeviceBase& device, EngineKind engine, ClockRules rules);

}  // namespace mmd
