#pragma once

#include <cstdint>

namespace mmd {

/// The host's own name for a device, resource, allocation, context or object. The library only hands it back.
using HostHandle = uint64_t;

/// The library's name for something that it made for the host, such as its half of a surface. It stays good
/// when the object has ended: then it stands for nothing, and never for another object.
enum class Ticket : uint64_t { None = 0 };

}  // namespace mmd
