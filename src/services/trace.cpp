/*
 * Keeps the trace switches and logs failures' places.
 */
#include "services/trace.h"

#include "services/logger.h"

namespace mmd::detail {

// All are off before any dynamic initialisation runs.
constinit std::array<std::atomic<bool>, kTraceCategoryCount> traceEnabled{};

void RecordTrace(const std::source_location& place) noexcept {
    if (Logger* logger = GetLogger()) logger->Log(SourceFileId(place.file_name()), place.line());
}

}  // namespace mmd::detail
