#pragma once

#include <cstdint>

#include "encode/newer/settings/kel_encode_config.h"
#include "encode/newer/settings/property_graph.h"

namespace mmd {

/// What an application can choose about an HEVC stream of the newer encode engines.
struct KelHevcProperty : EncodeHevcProperty {
    static const PropertyGraph::Description kDescription;
    /// Takes away what the GPU lacks.
    static void Limit(PropertyGraph& graph, const KelEncodeConfig& config);
};

}  // namespace mmd
