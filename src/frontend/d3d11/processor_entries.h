#pragma once

#include "mmd/dxx_interface.h"

namespace mmd {

/// Fills in what applications need to show video.
void FillProcessorEntries(DxxFunctionTable& table);

}  // namespace mmd
