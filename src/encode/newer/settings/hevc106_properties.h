#pragma once

#include <cstdint>

#include "encode/newer/settings/session_properties.h"

namespace mmd {

/// The properties for the decode engine's own HEVC encoder: `DecodeEngineHevc`, number 106.
struct Hevc106Property : DecodeEngineHevcProperty {
    static const SessionProperties::Description kDescription;
};

}  // namespace mmd
