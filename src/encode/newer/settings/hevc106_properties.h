#pragma once

#include <cstdint>

#include "encode/newer/settings/session_properties.h"

namespace mmd {

/// What an application can choose about an HEVC stream of the decode engine's own encoder.
struct Hevc106Property : DecodeEngineHevcProperty {
    static const SessionProperties::Description kDescription;
};

}  // namespace mmd
