#pragma once

#include "mmd/video_command_records.h"

namespace mmd {

void DebugPrintDecisionInputs(const BandwidthInputs& inputs) noexcept;

}  // namespace mmd
