#pragma once

#include <cstdint>

#include "mmd/caps_records.h"

namespace mmd {

class AdapterCore;

/// Answers a Direct3D 9 host's query about an adapter (mmd/caps_records.h) with a code of host_result.h.
uint32_t AnswerCapsQuery(const AdapterCore& adapter, const HostCapsRequest* request);

}  // namespace mmd
