#pragma once

#include <cstdint>

namespace mmd {

/// The host's handle for a device, resource, allocation, context or synchronisation object. 0 is none. The
/// library never looks into it, and only hands it back in callbacks.
using HostHandle = uint64_t;

/// The library's handle for an object that it has made for the host, such as its half of a surface. `None`
/// says that there is no object. A ticket is never used twice: once its object has ended, calls with it are
/// refused.
enum class Ticket : uint64_t { None = 0 };

}  // namespace mmd
