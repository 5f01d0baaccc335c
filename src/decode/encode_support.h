#pragma once

#include "mmd/encode_support.h"

namespace mmd {

class GpuDevice;
class QualityManager;

/// Answers which videos the GPU can decode for programs that transcode them.
void QueryEncodeFeatureSupport(QualityManager& manager, EncodeStreamSupport& answer);
/// Answers whether applications can have CPU-readable copies of decoded pictures, and in which formats.
void QueryCopySupport(GpuDevice& device, EncodeCopySupport& answer);

}  // namespace mmd
