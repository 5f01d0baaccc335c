#pragma once

#include <cstdint>

namespace mmd {

/// The result of an operation. Numbers without a name come from lower layers, and are passed on as they are.
enum class Status : uint32_t {
    Failed = 0,
    Ok = 1,
    Busy = 2,
    OutOfMemory = 4,
    NotSupported = 6,
    NoAdapter = 7,
    Adjusted = 8,  ///< refused, but the driver offers other values that it would accept
};

}  // namespace mmd
