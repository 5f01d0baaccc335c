#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "mmd/guid.h"

namespace mmd {

class AdapterCore;

/// The order in which a host hears of the profiles.
enum class ProfileOrder : uint8_t { Dx9, Dxx };

/// Writes the profiles that applications are told of, as far as `out` has room, and tells how many there are.
size_t ListProfiles(const AdapterCore& adapter, ProfileOrder order, std::span<Guid> out);

}  // namespace mmd
