#pragma once

#include "encode/newer/settings/session_properties.h"

namespace mmd {

/// The properties of an `AnalysisSession`.
struct AnalysisProperty : EncodeAnalysisProperty {
    static const SessionProperties::Description kDescription;
};

}  // namespace mmd
