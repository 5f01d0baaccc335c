#pragma once

#include <filesystem>
#include <span>

#include "simulator/host/dx9_device.h"
#include "simulator/player/frame.h"

/// An application shows a film's pictures on an overlay of the display, moves it and hides it. Writes what
/// the display shows after each step into the folder. Throws when the library refuses.
void ShowOverlay(sim::Dx9Device& device, std::span<const sim::Frame> film,
                 const std::filesystem::path& folder);
