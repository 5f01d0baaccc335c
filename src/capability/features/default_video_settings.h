#pragma once

#include "mmd/event_records.h"

namespace mmd {

class Settings;

/// Reads the choices without a row in the control panel from the settings. The host may send others later.
HostVideoSettings ReadDefaultVideoSettings(const Settings& settings);

}  // namespace mmd
