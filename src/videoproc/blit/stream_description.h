#pragma once

#include "capability/engine/stream_descriptions.h"
#include "videoproc/blit/blt_params.h"

namespace mmd {

/// What decides about video quality in a blit.
StreamDescriptor DescribeStreams(const BltParams& params, const VideoSurface& target);

}  // namespace mmd
