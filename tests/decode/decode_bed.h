#pragma once

#include "decode/decode_caps.h"
#include "decode/decode_config.h"
#include "decode/decode_environment.h"
#include "frontend/d3d9/dx9_surface.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"

namespace mmd {

/// A device for decoders whose GPU and settings a test makes up.
struct DecodeBed {
    explicit DecodeBed(const DecodeCaps::Traits& traits, const DecodeConfig& settings = {},
                       const sim::HostDescription& description = {})
        : bed(description), caps(traits), config(settings) {}

    static sim::SurfaceHandle HandleOf(const VideoSurface& surface) {
        const auto& own = static_cast<const Dx9VideoSurface&>(surface);
        return {own.Resource(), own.Subresource()};
    }

    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    DecodeCaps caps;
    DecodeConfig config;
    DecodeEnvironment environment{*dx9.Library(), caps, config};
};

}  // namespace mmd
