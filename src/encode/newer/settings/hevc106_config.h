#pragma once

#include <cstdint>

#include "module/device_parts.h"

namespace mmd {

class GpuDevice;

/// How a device's decode engine is used to encode HEVC.
struct Hevc106Config : ForAnyThread {
    explicit Hevc106Config(GpuDevice& device);

    bool isEnabled = false;
    bool tellsSwizzleMode = false;  ///< with each picture
    uint32_t worstCaseOutputs = 8;  ///< pictures for which there is room in the output
    bool dumpsLog = false;
    bool fixesChroma = false;
};

}  // namespace mmd
