#pragma once

#include <cstdint>
#include <optional>

#include "services/settings.h"

namespace mmd {

/// Returns the value by which a setting replaces a decision, or nothing if it isn't set or `id` is empty.
inline std::optional<uint32_t> OverrideOf(const Settings& settings, std::optional<Setting> id) {
    const uint32_t value = id ? settings.GetValue(*id) : Settings::kNotSet;
    return value != Settings::kNotSet ? std::optional(value) : std::nullopt;
}

/// Replaces `decision` if the setting is set.
template <typename Value>
void OverrideBy(const Settings& settings, Setting id, Value& decision) {
    if (const auto value = OverrideOf(settings, id)) decision = static_cast<Value>(*value);
}

}  // namespace mmd
