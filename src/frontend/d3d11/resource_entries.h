#pragma once

namespace mmd {

struct DxxFunctionTable;

/// Fills in the entries through which the host creates surfaces, reports their memory and locks them.
void FillResourceEntries(DxxFunctionTable& table);

}  // namespace mmd
