#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace mmd {

class DriverEscapes;

/// What can be asked of the kernel-mode driver's power management.
enum class PowerCapability : uint32_t {
    Displays = 8,
    ContextRequests = 14,  ///< clocks requested for one context at a time
};

/// The driver's four words on a capability; empty when it refuses.
std::optional<std::array<uint32_t, 4>> QueryPowerCapability(DriverEscapes& driver,
                                                            PowerCapability capability);

bool QueryPowerEscapeSupport(DriverEscapes& driver);

}  // namespace mmd
