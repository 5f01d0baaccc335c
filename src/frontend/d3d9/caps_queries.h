#pragma once

#include <cstdint>

#include "mmd/caps_records.h"

namespace mmd {

class AdapterCore;

/// Answers a query of the Direct3D 9 host about an adapter (mmd/caps_records.h). Returns a code of
/// host_result.h.
uint32_t AnswerCapsQuery(const AdapterCore& adapter, const HostCapsRequest* request);

}  // namespace mmd
