#pragma once

#include <span>
#include <string>

#include "photograph.h"
#include "simulator/host/description.h"

namespace quality {

/// Ordinary films as players show them without any wish of the user, on both front ends: a table of how much
/// nearer to the truth they come than with all features off, in dB up to 50. Each cell is that of the worst
/// photograph and motion. "torn" stands where lines of two moments lie between each other. Leaves out films
/// whose names lack one of the words.
void MeasureDefaults(std::span<const Photograph> photographs, std::span<const sim::Chip> chips,
                     std::span<const std::string> words);

}  // namespace quality
