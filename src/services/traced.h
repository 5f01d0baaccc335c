#pragma once

#include "services/status.h"
#include "services/trace.h"

namespace mmd {

/// Returns `status`, and logs the caller's place unless it is `Ok`.
inline Status Traced(TraceCategory category, Status status,
                     const std::source_location& place = std::source_location::current()) noexcept {
    if (status != Status::Ok) TraceFailure(category, place);
    return status;
}

}  // namespace mmd
