#pragma once

#include <cstdint>

#include "encode/newer/settings/encode_config.h"
#include "encode/newer/settings/session_properties.h"

namespace mmd {

/// What an application can choose about an H.264 stream of the newer encode engines.
struct H264Property : EncodeH264Property {
    /// `isSecondInstance`: of the engine's further ones, the one with limits of its own.
    static SessionProperties::Description Describe(const EncodeConfig& config, bool isSecondInstance);
    /// Takes away what the GPU lacks.
    static void Limit(SessionProperties& session, const EncodeConfig& config);
};

}  // namespace mmd
