#pragma once

#include "mmd/dxx_interface.h"

namespace mmd {

// Each function puts the entries of its source file into the table that the host gets.
void FillDecoderEntries(DxxFunctionTable& table);
void FillDecoderQueries(DxxFunctionTable& table);
void FillProcessorEntries(DxxFunctionTable& table);
void FillResourceEntries(DxxFunctionTable& table);
void FillServiceEntries(DxxFunctionTable& table);

/// Bytes that the host reserves for an object such as a decoder: they hold its ticket.
inline uint32_t TicketSize(DxxDevice*, const void*) { return sizeof(Ticket); }

}  // namespace mmd
