#pragma once

#include "mmd/overlay_records.h"

namespace mmd {

class DriverEscapes;

/// Writes the colour controls that the displays have to `colors`, with their present values. If the driver
/// doesn't answer, `colors` stays as it is.
void ReadOverlayColors(DriverEscapes& driver, HostOverlayColors& colors);
/// Sets the controls whose flags are set, if the displays have them and the values are within their range.
void WriteOverlayColors(DriverEscapes& driver, const HostOverlayColors& colors);

}  // namespace mmd
