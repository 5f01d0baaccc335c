#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace mmd::platform {

enum class ValueType { Text, ExpandableText, Binary, Number };

struct StoredValue {
    std::string name{};
    ValueType type = ValueType::Text;
    std::vector<std::byte> data{};  ///< text without a terminator, UTF-16 and numbers in little-endian order
};

/// Takes over what has changed since the keys were read last, if the user's file is still there.
void RefreshKeys();
/// The values of a key under the machine root, in stored order; a key that doesn't exist has none. Empty when
/// memory has run out.
std::optional<std::vector<StoredValue>> ReadKey(std::string_view key);

}  // namespace mmd::platform
