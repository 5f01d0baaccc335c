#pragma once

#include <span>

#include "simulator/player/frame.h"

namespace quality {

/// How unsteady a film is: the mean movement of the whole picture from one frame to the next, in pixels. The
/// scene itself must be still or pan slowly.
double FindUnrest(std::span<const sim::Frame> film);

}  // namespace quality
