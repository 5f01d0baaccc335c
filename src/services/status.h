#pragma once

#include <cstdint>

namespace mmd {

/// The result of an operation. Results of lower layers without a name here are passed on unchanged.
enum class Status : uint32_t {
    Failed = 0,
    Ok = 1,
    Busy = 2,
    OutOfMemory = 4,
    NotSupported = 6,
    NoAdapter = 7,
    Adjusted = 8,  ///< the request would work if it were changed
};

}  // namespace mmd
