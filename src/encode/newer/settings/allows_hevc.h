#pragma once

namespace mmd {

class Settings;

/// Whether any of the settings, some for single partners, allows HEVC on engines that decode and encode.
bool AllowsHevc(const Settings& settings);

}  // namespace mmd
