#pragma once

#include <filesystem>
#include <span>
#include <string>

namespace quality {

/// Everything about pictures that counts, in lines: how good films are that players show, on several GPUs.
/// Below it stands what is better or worse than on the card in this tree, which `keeps` replaces. Leaves out
/// lines that lack one of the words. `photographs` is the folder of wallpapers in Debian's
/// plasma-workspace-wallpapers.
void MeasureCard(const std::filesystem::path& photographs, std::span<const std::string> words, bool keeps);

}  // namespace quality
