#pragma once

#include "mmd/event_records.h"

namespace mmd {

class Settings;

/// Reads the user's choices for which the control panel has no row from the settings. They count until the
/// host sends others with an event.
HostVideoSettings ReadDefaultVideoSettings(const Settings& settings);

}  // namespace mmd
