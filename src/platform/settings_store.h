#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace mmd::platform {

enum class ValueType { Text, ExpandableText, Binary, Number };

/// A value of a registry key.
struct StoredValue {
    std::string name{};
    ValueType type = ValueType::Text;
    std::vector<std::byte> data{};  ///< text without a terminator, UTF-16 and numbers in little-endian order
};

/// Reads the file again in which the user describes the machine (machine_file.h), if it still exists, so that
/// changed settings take effect.
void RefreshKeys();
/// Returns the values of a registry key of the machine, in their order. A key that doesn't exist has none.
/// Returns nothing without memory.
std::optional<std::vector<StoredValue>> ReadKey(std::string_view key);

}  // namespace mmd::platform
