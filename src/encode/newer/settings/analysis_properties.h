#pragma once

#include "encode/newer/settings/session_properties.h"

namespace mmd {

/// What an application can choose about looking at pictures.
struct AnalysisProperty : EncodeAnalysisProperty {
    static const SessionProperties::Description kDescription;
};

}  // namespace mmd
