#pragma once

#include "mmd/video_command_records.h"

namespace mmd {

/// Prints the inputs of the bandwidth model to the debug output.
void DebugPrintDecisionInputs(const BandwidthInputs& inputs) noexcept;

}  // namespace mmd
