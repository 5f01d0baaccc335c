#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "mmd/display_records.h"
#include "services/driver_escapes.h"
#include "services/fixed_list.h"

namespace mmd {

/// Asks how displays adjust their colours. Empty where the driver doesn't say.
std::optional<DisplayColors> ReadDisplayColors(DriverEscapes& driver);

inline constexpr size_t kDisplayControls = 5;
using DisplayColorChanges = FixedList<DisplayColorChange, kDisplayControls>;
/// Sends new values with one of the requests that take them. Without any, nothing is sent.
void WriteDisplayColors(DriverEscapes& driver, uint32_t request, const DisplayColorChanges& changes);

}  // namespace mmd
