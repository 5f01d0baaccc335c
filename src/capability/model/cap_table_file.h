#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "mmd/cap_table_file.h"

namespace mmd {

/// In place of a class: the records of all of them.
inline constexpr uint32_t kAnyCapabilityClass = 0x0FFFFFFF;

/// The use cases that the table file holds for GPUs of the class and of this maker of boards. None when there
/// is no file or it is damaged.
std::vector<CapabilityRecord> ReadCapTable(uint32_t capabilityClass, uint32_t subvendorId);
/// The same from the file's bytes.
std::vector<CapabilityRecord> ParseCapTable(std::span<const std::byte> file, uint32_t capabilityClass,
                                            uint32_t subvendorId);

}  // namespace mmd
