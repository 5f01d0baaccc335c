#pragma once

#include <cstdint>

namespace mmd {

/// Where the lines of `DebugPrint` go. Nowhere until somebody switches a place on.
inline constexpr uint32_t kPrintToDebugger = 1;
inline constexpr uint32_t kPrintToFile = 2;  ///< one for each thread, in the temporary folder
void SetDebugPrintFlags(uint32_t flags);

/// Prints a line that says how a decision came about, behind the time, thread and process. The text brings
/// its own line end.
[[gnu::format(printf, 1, 2)]] void DebugPrint(const char* format, ...) noexcept;

}  // namespace mmd
