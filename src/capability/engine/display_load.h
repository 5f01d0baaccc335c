#pragma once

#include "mmd/video_command_records.h"

namespace mmd {

class AdapterInfo;
class MmdDeviceBase;

/// Fills in what the displays take of the GPU and its memory.
void FillDisplayInputs(BandwidthInputs& inputs, const AdapterInfo& info, const MmdDeviceBase& device);

}  // namespace mmd
