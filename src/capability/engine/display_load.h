#pragma once

#include "mmd/video_command_records.h"

namespace mmd {

class AdapterInfo;
class GpuDevice;

/// Fills in what the displays take of the GPU and its memory.
void FillDisplayInputs(BandwidthInputs& inputs, const AdapterInfo& info, const GpuDevice& device);

}  // namespace mmd
