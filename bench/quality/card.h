#pragma once

#include <filesystem>
#include <span>
#include <string>

namespace quality {

/// Measures the picture quality that viewers get on several GPUs, and prints a line for each kind of film.
/// Then it lists what is better or worse than in the results that are stored in this tree (the "card");
/// `keeps` replaces those. Measures only lines that contain all `words`. `photographs` is the folder of
/// wallpapers in Debian's package plasma-workspace-wallpapers.
void MeasureCard(const std::filesystem::path& photographs, std::span<const std::string> words, bool keeps);

}  // namespace quality
