#pragma once

#include <cstdint>

#include "mmd/host_result.h"
#include "services/status.h"

namespace mmd::host_result {

/// Returns `kOk` for success, and else `failure`.
constexpr uint32_t From(Status status, uint32_t failure) { return status == Status::Ok ? kOk : failure; }

}  // namespace mmd::host_result
