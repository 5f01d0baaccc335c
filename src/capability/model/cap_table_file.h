#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "mmd/cap_table_file.h"

namespace mmd {

inline constexpr uint32_t kAnyCapabilityClass = 0x0FFFFFFF;

/// Reads the use cases for a capability class from the table file: those for boards of any maker, and those
/// for boards of this maker. None if there is no file or it is damaged.
std::vector<CapabilityRecord> ReadCapTable(uint32_t capabilityClass, uint32_t subvendorId);
/// Like `ReadCapTable`, with the contents of the file.
std::vector<CapabilityRecord> ParseCapTable(std::span<const std::byte> file, uint32_t capabilityClass,
                                            uint32_t subvendorId);

}  // namespace mmd
