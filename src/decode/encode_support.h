#pragma once

#include "mmd/encode_support.h"

namespace mmd {

class GpuDevice;
class QualityManager;

/// Tells which videos the GPU decodes for an encoder.
void QueryEncodeFeatureSupport(QualityManager& manager, EncodeStreamSupport& answer);
void QueryCopySupport(GpuDevice& device, EncodeCopySupport& answer);

}  // namespace mmd
