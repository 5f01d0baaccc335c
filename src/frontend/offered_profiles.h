#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "mmd/guid.h"

namespace mmd {

class AdapterCore;

/// In which order profiles are listed: each host expects its own.
enum class ProfileOrder : uint8_t { Dx9, Dxx };

/// Writes the decoder profiles that the adapter offers to `out`, as many as fit. Returns how many it offers.
size_t ListProfiles(const AdapterCore& adapter, ProfileOrder order, std::span<Guid> out);

}  // namespace mmd
