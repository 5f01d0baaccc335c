#pragma once

#include "encode/newer/settings/property_graph.h"

namespace mmd {

/// What an application can choose about looking at pictures.
struct AnalysisProperty : EncodeAnalysisProperty {
    static const PropertyGraph::Description kDescription;
};

}  // namespace mmd
