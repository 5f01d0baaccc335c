#pragma once

#include <vector>

#include "simulator/player/clip.h"
#include "simulator/player/frame.h"

namespace sim {

/// Plays applications that parse MPEG-2 themselves and hand macroblocks over: makes them from a film's
/// frames, every other one of which is predicted from both of its neighbours. The last of an even number has
/// none and is left out. What is decoded differs a little.
Clip MakeMacroblockClip(const std::vector<Frame>& frames);
/// The same buffers for a VC-1 decoder, to which they mean nothing; with data for deblocking.
Clip ForVc1(Clip macroblocks);

}  // namespace sim
