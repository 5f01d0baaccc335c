#pragma once

#include "mmd/encode_support.h"

namespace mmd {

class CapManager;
class DecodeCaps;

/// Tells which videos the GPU decodes for an encoder.
void QueryEncodeFeatureSupport(CapManager& manager, EncodeStreamSupport& answer);
void QueryCopySupport(const DecodeCaps& caps, EncodeCopySupport& answer);

}  // namespace mmd
