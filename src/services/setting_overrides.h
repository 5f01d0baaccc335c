#pragma once

#include <cstdint>
#include <optional>

#include "services/settings.h"

namespace mmd {

/// What a setting puts in place of a decision; empty when there is no such setting, or nobody set it.
inline std::optional<uint32_t> OverrideOf(const Settings& settings, std::optional<Setting> id) {
    const uint32_t value = id ? settings.GetValue(*id) : Settings::kNotSet;
    return value != Settings::kNotSet ? std::optional(value) : std::nullopt;
}

/// Replaces the decision itself.
template <typename Value>
void OverrideBy(const Settings& settings, Setting id, Value& decision) {
    if (const auto value = OverrideOf(settings, id)) decision = static_cast<Value>(*value);
}

}  // namespace mmd
