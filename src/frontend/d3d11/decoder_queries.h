#pragma once

namespace mmd {

struct DxxFunctionTable;

/// Puts the entries into the table that tell what a device can decode.
void FillDecoderQueries(DxxFunctionTable& table);

}  // namespace mmd
