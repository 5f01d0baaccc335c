#pragma once

namespace mmd {

struct DxxFunctionTable;

/// Puts the entries for events, notices and queries into the table.
void FillServiceEntries(DxxFunctionTable& table);

}  // namespace mmd
