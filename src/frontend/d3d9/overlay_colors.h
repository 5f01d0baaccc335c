#pragma once

#include "mmd/overlay_records.h"

namespace mmd {

class DriverEscapes;

/// Fills in the colour controls that the displays have; without an answer of the driver, none.
void ReadOverlayColors(DriverEscapes& driver, HostOverlayColors& colors);
/// Sets those that the flags name, if the displays have them and their values are possible.
void WriteOverlayColors(DriverEscapes& driver, const HostOverlayColors& colors);

}  // namespace mmd
