#pragma once

#include "mmd/dxx_interface.h"

namespace mmd {

/// Puts the entries for video processors into the table.
void FillProcessorEntries(DxxFunctionTable& table);

}  // namespace mmd
