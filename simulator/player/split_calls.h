#pragma once

#include "simulator/player/video_decoder.h"

namespace sim {

/// Splits a picture with short slice records into several calls, for buffers with space for `mostBytes` and
/// `mostSlices`. A slice that doesn't fit continues in the next call.
std::vector<PictureBuffers> SplitCalls(const PictureBuffers& picture, size_t mostBytes, size_t mostSlices);

}  // namespace sim
