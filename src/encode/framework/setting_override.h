#pragma once

#include <cstdint>

#include "services/settings.h"

namespace mmd {

/// Settings without a value change nothing.
inline void OverrideBy(const Settings& settings, Setting id, uint32_t& field) {
    if (const uint32_t value = settings.GetValue(id); value != Settings::kNotSet) field = value;
}

inline void OverrideBy(const Settings& settings, Setting id, bool& field) {
    if (const uint32_t value = settings.GetValue(id); value != Settings::kNotSet) field = value != 0;
}

}  // namespace mmd
