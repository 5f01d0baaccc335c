#pragma once

#include <vector>

#include "simulator/player/clip.h"
#include "simulator/player/frame.h"

namespace sim {

/// Makes a clip for applications that parse MPEG-2 themselves, and pass macroblocks to the decoder. Every
/// other frame is a B picture between its neighbours. With an even number of frames, the last one is left
/// out. The encoding isn't lossless.
Clip MakeMacroblockClip(const std::vector<Frame>& frames);
/// The same buffers for a VC-1 decoder, with data for deblocking. It can't decode them, so it shows test
/// pictures.
Clip ForVc1(Clip macroblocks);

}  // namespace sim
