#pragma once

#include "encode/newer/settings/encode_config.h"
#include "encode/newer/settings/session_properties.h"

namespace mmd {

/// The properties of an H.264 session on the newer encode engines.
struct H264Property : EncodeH264Property {
    /// Describes the properties for this GPU. `usesLastEngine`: for the last of its three encode engines,
    /// which can't pre-encode large pictures on some GPUs.
    static SessionProperties::Description Describe(const EncodeConfig& config, bool usesLastEngine);
    static void Limit(SessionProperties& session, const EncodeConfig& config);
};

}  // namespace mmd
