#pragma once

namespace mmd {

class Settings;

/// Whether the settings leave the HEVC side of the engines that both decode and encode switched on.
bool AllowsHevc(const Settings& settings);

}  // namespace mmd
