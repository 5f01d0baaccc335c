#pragma once

#include "decode/decode_caps.h"
#include "decode/decode_config.h"
#include "decode/decode_environment.h"
#include "gpu/surface_bed.h"

namespace mmd {

/// A device for decoders whose GPU and settings a test makes up.
struct DecodeBed : SurfaceBed {
    explicit DecodeBed(const DecodeCaps::Traits& traits, const DecodeConfig& settings = {},
                       const sim::HostDescription& description = {})
        : SurfaceBed(description), caps(traits), config(settings) {}

    DecodeCaps caps;
    DecodeConfig config;
    DecodeEnvironment environment{device, caps, config};
};

}  // namespace mmd
