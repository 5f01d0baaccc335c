#pragma once

#include <filesystem>

/// Steadies a film of a shaking camera. Some frames of it lie over each other in one picture, before and
/// after.
void ShowSteadiness(const std::filesystem::path& folder);
