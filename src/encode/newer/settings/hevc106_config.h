#pragma once

#include <cstdint>

#include "module/device_parts.h"

namespace mmd {

class GpuDevice;

/// Settings for the decode engine's own HEVC encoder: `EncoderInterface::DecodeEngineHevc`, number 106.
struct Hevc106Config : ForAnyThread {
    explicit Hevc106Config(GpuDevice& device);

    bool isEnabled = false;
    bool tellsSwizzleMode = false;  ///< the engine gets each input picture's swizzle mode
    uint32_t worstCaseOutputs = 8;  ///< pictures of the greatest size that fit into the output buffer
    bool dumpsLog = false;          ///< the engine's statistics are written into a file
    bool fixesChroma = false;       ///< the engine works around a fault with chroma
};

}  // namespace mmd
