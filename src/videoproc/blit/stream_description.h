#pragma once

#include "capability/engine/stream_descriptions.h"
#include "videoproc/features/blit_params.h"

namespace mmd {

/// Describes a blit's pictures and target for the capability engine, which chooses the features by it.
StreamDescriptor DescribeStreams(const BlitParams& params, const VideoSurface& target);

}  // namespace mmd
