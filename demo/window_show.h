#pragma once

#include <cstddef>
#include <filesystem>

#include "simulator/host/dx9_device.h"
#include "simulator/player/clip.h"

/// A media player decodes a film and has a video processor show it in its window: enlarged between black
/// bars, under a subtitle, and once with other colours. Writes what the window shows as files, and returns
/// the number of pictures. Throws when the library refuses.
size_t ShowInWindow(sim::Dx9Device& device, const sim::Clip& film, const std::filesystem::path& folder);
