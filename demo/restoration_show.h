#pragma once

#include <filesystem>
#include <span>

#include "simulator/player/frame.h"

/// Pictures of a film get worse in a way that the library can mend: fields, noise, artefacts, little detail.
/// Writes them into the folder as they were before and after. Throws when the library refuses.
void ShowRestoration(std::span<const sim::Frame> film, const std::filesystem::path& folder);
