#pragma once

#include <cstdint>

namespace mmd {

/// The answer of a step. Codes of lower layers that have no name here pass through unchanged.
enum class Status : uint32_t {
    Failed = 0,
    Ok = 1,
    Busy = 2,
    OutOfMemory = 4,
    NotSupported = 6,
    NoAdapter = 7,
    Adjusted = 8,  ///< the request can be met if it is changed
};

}  // namespace mmd
