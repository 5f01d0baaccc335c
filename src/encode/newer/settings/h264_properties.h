#pragma once

#include <cstdint>

#include "encode/newer/settings/kel_encode_config.h"
#include "encode/newer/settings/property_graph.h"

namespace mmd {

/// What an application can choose about an H.264 stream of the newer encode engines.
struct H264Property : EncodeH264Property {
    /// `isSecondInstance`: of the engine's further ones, the one with limits of its own.
    static PropertyGraph::Description Describe(const KelEncodeConfig& config, bool isSecondInstance);
    /// Takes away what the GPU lacks.
    static void Limit(PropertyGraph& graph, const KelEncodeConfig& config);
};

}  // namespace mmd
