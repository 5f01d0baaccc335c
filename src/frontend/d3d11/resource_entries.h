#pragma once

namespace mmd {

struct DxxFunctionTable;

/// Puts the entries through which the host creates surfaces, reports their memory and locks them into the
/// table.
void FillResourceEntries(DxxFunctionTable& table);

}  // namespace mmd
