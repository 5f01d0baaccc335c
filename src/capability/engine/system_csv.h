#pragma once

#include <cstdint>

#include "mmd/video_command_records.h"

namespace mmd {

/// Appends the inputs of a decision to "sys.csv" in the temporary folder, for developers. False on failure.
bool WriteSystemCsv(uint32_t family, uint32_t revision, uint32_t pciRevision, const BandwidthInputs& inputs);

}  // namespace mmd
