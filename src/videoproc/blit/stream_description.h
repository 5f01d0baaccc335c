#pragma once

#include "capability/engine/stream_descriptions.h"
#include "videoproc/features/blit_params.h"

namespace mmd {

/// What decides about video quality in a blit.
StreamDescriptor DescribeStreams(const BlitParams& params, const VideoSurface& target);

}  // namespace mmd
