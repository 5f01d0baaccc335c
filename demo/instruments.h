#pragma once

#include <filesystem>

/// Draws with all instruments of a device on, and prints what they tell: a report from the network, counts
/// and the traces that lie in the folder afterwards.
void ShowInstruments(const std::filesystem::path& folder);
