#pragma once

#include "mmd/video_command_records.h"

namespace mmd {

class AdapterInfo;
class GpuDevice;

/// Fills in the inputs of the bandwidth model that describe the displays. Several displays count as one that
/// is as high as the highest and has the pixels of all.
void FillDisplayInputs(BandwidthInputs& inputs, const AdapterInfo& info, const GpuDevice& device);

}  // namespace mmd
