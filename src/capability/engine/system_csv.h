#pragma once

#include <cstdint>

#include "mmd/video_command_records.h"

namespace mmd {

/// Appends what a decision was based on to "sys.csv" among the temporary files. False when it can't be
/// written.
bool WriteSystemCsv(uint32_t family, uint32_t revision, uint32_t pciRevision, const BandwidthInputs& inputs);

}  // namespace mmd
