#pragma once

#include "decode/decode_caps.h"
#include "decode/decode_config.h"
#include "decode/decode_environment.h"
#include "gpu/surface_bed.h"

namespace mmd {

/// A device for decoders. The test chooses the GPU's decode features and the configuration.
struct DecodeBed : SurfaceBed {
    explicit DecodeBed(const DecodeCaps::Traits& traits, const DecodeConfig& settings = {},
                       const sim::HostDescription& description = {})
        : SurfaceBed(description), caps(traits), config(settings) {}

    DecodeCaps caps;
    DecodeConfig config;
    DecodeEnvironment environment{device, caps, config};
};

}  // namespace mmd
