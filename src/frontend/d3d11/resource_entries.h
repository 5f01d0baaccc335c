#pragma once

namespace mmd {

struct DxxFunctionTable;

/// Puts the entries into the table through which the host makes surfaces and tells where they lie.
void FillResourceEntries(DxxFunctionTable& table);

}  // namespace mmd
