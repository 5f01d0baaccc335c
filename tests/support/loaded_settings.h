#pragma once

#include <initializer_list>
#include <utility>

#include "platform/machine.h"
#include "services/settings.h"

namespace mmd {

/// The settings of an adapter whose registry key has these values.
inline Settings LoadedSettings(std::initializer_list<std::pair<const char*, const char*>> values) {
    platform::Machine machine;
    for (const auto& [name, text] : values) machine.SetText("SYSTEM\\Video\\0000\\DXVA", name, text);
    const platform::ScopedMachine scope(std::move(machine));
    Settings settings;
    settings.Load("SYSTEM\\Video\\0000");
    return settings;
}

}  // namespace mmd
