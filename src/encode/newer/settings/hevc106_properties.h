#pragma once

#include "encode/newer/settings/session_properties.h"

namespace mmd {

/// The properties of an HEVC session of `EncoderInterface::DecodeEngineHevc`, whose number is 106.
struct Hevc106Property : DecodeEngineHevcProperty {
    static const SessionProperties::Description kDescription;
};

}  // namespace mmd
