#pragma once

#include <cstdint>

#include "encode/newer/settings/encode_config.h"
#include "encode/newer/settings/session_properties.h"

namespace mmd {

/// The properties of an H.264 session on the newer encode engines.
struct H264Property : EncodeH264Property {
    /// `isLastInstance`: for the last of three encode engines, which may be limited in pre-encoding.
    static SessionProperties::Description Describe(const EncodeConfig& config, bool isLastInstance);
    static void Limit(SessionProperties& session, const EncodeConfig& config);
};

}  // namespace mmd
