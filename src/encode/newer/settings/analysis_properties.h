#pragma once

#include "encode/newer/settings/session_properties.h"

namespace mmd {

struct AnalysisProperty : EncodeAnalysisProperty {
    static const SessionProperties::Description kDescription;
};

}  // namespace mmd
