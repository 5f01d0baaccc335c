#pragma once

#include "simulator/player/video_decoder.h"

namespace sim {

/// The calls in which a picture with short slice records goes through a bitstream buffer of so many bytes. A
/// slice that doesn't fit goes on in the next one.
std::vector<PictureBuffers> SplitCalls(const PictureBuffers& picture, size_t capacity);

}  // namespace sim
