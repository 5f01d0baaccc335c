#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "mmd/display_records.h"
#include "services/driver_escapes.h"
#include "services/fixed_list.h"

namespace mmd {

/// Asks the driver for the colour settings of displays. Returns nothing if it refuses.
std::optional<DisplayColors> ReadDisplayColors(DriverEscapes& driver);

inline constexpr size_t kDisplayControls = 5;  ///< brightness, contrast and the like
using DisplayColorChanges = FixedList<DisplayColorChange, kDisplayControls>;
/// Sends changed values to the driver. `request` is the command for the kind of value. Does nothing if
/// `changes` is empty.
void WriteDisplayColors(DriverEscapes& driver, uint32_t request, const DisplayColorChanges& changes);

}  // namespace mmd
