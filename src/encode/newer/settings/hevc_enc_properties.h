#pragma once

#include <cstdint>

#include "encode/newer/settings/property_graph.h"

namespace mmd {

/// What an application can choose about an HEVC stream of the decode engine's own encoder.
struct HevcEncProperty : DecodeEngineHevcProperty {
    static const PropertyGraph::Description kDescription;
};

}  // namespace mmd
