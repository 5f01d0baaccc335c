#pragma once

#include "simulator/player/video_decoder.h"

namespace sim {

/// The calls in which a picture with short slice records goes through buffers that hold so many bytes and
/// slices. A slice that doesn't fit goes on in the next one.
std::vector<PictureBuffers> SplitCalls(const PictureBuffers& picture, size_t mostBytes, size_t mostSlices);

}  // namespace sim
