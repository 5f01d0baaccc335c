#pragma once

#include <cstdint>

#include "encode/newer/settings/encode_config.h"
#include "encode/newer/settings/session_properties.h"

namespace mmd {

/// What an application can choose about an HEVC stream of the newer encode engines.
struct Hevc102Property : EncodeHevcProperty {
    static const SessionProperties::Description kDescription;
    /// Takes away what the GPU lacks.
    static void Limit(SessionProperties& session, const EncodeConfig& config);
};

}  // namespace mmd
