#pragma once

#include <cstdint>

namespace mmd {

/// Where `DebugPrint` prints to: a debugger, files, both, or nothing, which is the default.
inline constexpr uint32_t kPrintToDebugger = 1;
inline constexpr uint32_t kPrintToFile = 2;  ///< a file for each thread, in the temporary folder
void SetDebugPrintFlags(uint32_t flags);

/// Prints a line for developers, such as the reason of a decision. It begins with time, thread and process;
/// the caller adds the line end.
[[gnu::format(printf, 1, 2)]] void DebugPrint(const char* format, ...) noexcept;

}  // namespace mmd
