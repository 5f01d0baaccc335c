#pragma once

#include <string>

#include "simulator/bitstream/bits.h"

namespace sim {

/// One of the clips that the build makes, for example "h264_main.h264". Throws when there is none.
ByteList LoadClip(const std::string& name);

}  // namespace sim
