#pragma once

#include <filesystem>
#include <span>
#include <string>

#include "photograph.h"
#include "simulator/host/description.h"

namespace quality {

/// Moves each slider of both control panels from off to its end and prints what the steps do to films: how
/// much finer those of sharpness make it, and how much others change. Each step is to do more than the last,
/// on each photograph. Leaves out sliders whose names lack one of the words. A folder gets pictures of all
/// steps.
void MeasureSliders(std::span<const Photograph> photographs, std::span<const sim::Chip> chips,
                    std::span<const std::string> words, bool showsEach, const std::filesystem::path& folder);

}  // namespace quality
