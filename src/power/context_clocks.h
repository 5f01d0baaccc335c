#pragma once

#include <cstdint>

namespace mmd {

class MmdDeviceBase;
enum class EngineKind : uint32_t;

/// Asks the driver for the clocks that an engine needs, once its context exists.
void RequestContextClocks(MmdDeviceBase& device, EngineKind engine);

}  // namespace mmd
