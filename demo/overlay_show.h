#pragma once

#include <filesystem>

#include "simulator/host/dx9_device.h"

/// An application shows pictures on an overlay of the display, moves it and hides it. Writes what the display
/// shows after each step into the folder. Throws when the library refuses.
void ShowOverlay(sim::Dx9Device& device, const std::filesystem::path& folder);
