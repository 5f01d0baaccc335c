#pragma once

#include "services/status.h"
#include "services/trace.h"

namespace mmd {

/// Notes a step that failed, and hands its answer on.
inline Status Traced(TraceCategory category, Status status,
                     const std::source_location& place = std::source_location::current()) noexcept {
    if (status != Status::Ok) TracePoint(category, place);
    return status;
}

}  // namespace mmd
