#pragma once

#include "mmd/encode_support.h"

namespace mmd {

class QualityManager;
class DecodeCaps;

/// Tells which videos the GPU decodes for an encoder.
void QueryEncodeFeatureSupport(QualityManager& manager, EncodeStreamSupport& answer);
void QueryCopySupport(const DecodeCaps& caps, EncodeCopySupport& answer);

}  // namespace mmd
