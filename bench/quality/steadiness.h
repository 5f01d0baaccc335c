#pragma once

#include <span>

#include "simulator/player/frame.h"

namespace quality {

/// How far the picture moves as a whole from one frame of a film to the next, in pixels. The film shows what
/// stands still, or moves away a little.
double FindUnrest(std::span<const sim::Frame> film);

}  // namespace quality
