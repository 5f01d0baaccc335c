#pragma once

namespace mmd {

struct DxxFunctionTable;

/// Puts the entries through which the host's applications decode into the table.
void FillDecoderEntries(DxxFunctionTable& table);

}  // namespace mmd
