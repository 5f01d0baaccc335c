#pragma once

namespace mmd {

class Settings;

/// Whether the settings allow HEVC on engines that both decode and encode. Any of several settings may do so,
/// some of them for single partners.
bool AllowsHevc(const Settings& settings);

}  // namespace mmd
