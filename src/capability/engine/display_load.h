#pragma once

#include "mmd/video_command_records.h"

namespace mmd {

class AdapterInfo;
class GpuDevice;

/// Describes the displays to the bandwidth model, as a single one with the greatest height and all pixels.
void FillDisplayInputs(BandwidthInputs& inputs, const AdapterInfo& info, const GpuDevice& device);

}  // namespace mmd
