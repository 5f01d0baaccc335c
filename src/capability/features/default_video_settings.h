#pragma once

#include "mmd/event_records.h"

namespace mmd {

class Settings;

/// The choices that no row of the control panel holds, until an event of the host brings others.
HostVideoSettings ReadDefaultVideoSettings(const Settings& settings);

}  // namespace mmd
