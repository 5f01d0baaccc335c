#pragma once

#include "encode/newer/settings/encode_config.h"
#include "encode/newer/settings/session_properties.h"

namespace mmd {

/// The properties of an HEVC session of `EncoderInterface::Hevc`, whose number is 102.
struct Hevc102Property : EncodeHevcProperty {
    static const SessionProperties::Description kDescription;
    static void Limit(SessionProperties& session, const EncodeConfig& config);
};

/// The properties of an HEVC session of `EncoderInterface::DecodeEngineHevc`, whose number is 106.
struct Hevc106Property : DecodeEngineHevcProperty {
    static const SessionProperties::Description kDescription;
};

}  // namespace mmd
