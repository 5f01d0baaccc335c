#pragma once

#include <span>
#include <string>

#include "photograph.h"
#include "simulator/host/description.h"

namespace quality {

/// Prints a table of how much the library's default features improve common kinds of video in players, with
/// Direct3D 9 and 11. A cell is the gain in dB (PSNR, values above 50 count as 50) over playing with all
/// features off, for the worst photograph and motion. "torn" marks visible combing. Measures only kinds whose
/// names contain all `words`.
void MeasureDefaults(std::span<const Photograph> photographs, std::span<const sim::Chip> chips,
                     std::span<const std::string> words);

}  // namespace quality
