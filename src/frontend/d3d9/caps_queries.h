#pragma once

#include <cstdint>

#include "mmd/caps_records.h"

namespace mmd {

class AdapterCore;

/// Answers what the Direct3D 9 host asks of an adapter before there is a device. The result is an HRESULT.
uint32_t AnswerCapsQuery(const AdapterCore& adapter, const HostCapsRequest* request);

}  // namespace mmd
