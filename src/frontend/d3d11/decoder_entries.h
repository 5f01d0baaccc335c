#pragma once

namespace mmd {

struct DxxFunctionTable;

/// Puts the entries into the table through which the host's applications decode.
void FillDecoderEntries(DxxFunctionTable& table);

}  // namespace mmd
