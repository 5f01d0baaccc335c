#pragma once

namespace mmd {

struct DxxFunctionTable;

/// Puts the entries that tell what a device can decode into the table.
void FillDecoderQueries(DxxFunctionTable& table);

}  // namespace mmd
