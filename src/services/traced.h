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

/// Returns `answer`, with which the caller refuses something, and logs the caller's place.
template <typename Answer>
Answer TraceRefusal(TraceCategory category, Answer answer,
                    const std::source_location& place = std::source_location::current()) noexcept {
    TraceFailure(category, place);
    return answer;
}

}  // namespace mmd
