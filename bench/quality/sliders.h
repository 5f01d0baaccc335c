#pragma once

#include <filesystem>
#include <span>
#include <string>

#include "photograph.h"
#include "simulator/host/description.h"

namespace quality {

/// Moves each slider of both control panels (the simple and the full one) from off to its maximum, and prints
/// how much each step changes the picture. On each photograph, every step should do more than the last.
/// Measures only sliders whose names contain all `words`. If `folder` isn't empty, pictures of all steps are
/// written there.
void MeasureSliders(std::span<const Photograph> photographs, std::span<const sim::Chip> chips,
                    std::span<const std::string> words, bool showsEach, const std::filesystem::path& folder);

}  // namespace quality
