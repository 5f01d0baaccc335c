#pragma once

#include <string>
#include <utility>

namespace mmd {

/// The setting with which the control panel has a row for each feature; without it, the panel has presets.
/// The name's end stands for "not available": 1 removes the simple panel, which the detailed one then
/// replaces.
inline const std::pair<std::string, std::string> kDetailedPanel{"QMXNextVideoSettings_NA", "1"};

/// Values of the setting `CmStrategyDecision`: whether a worker thread decides which features run, or the
/// thread that has called the library.
inline constexpr const char* kByWorker = "2";
inline constexpr const char* kByCaller = "3";

}  // namespace mmd
