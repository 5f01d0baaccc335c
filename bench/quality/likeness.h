#pragma once

#include "simulator/player/frame.h"

namespace quality {

/// In dB, up to that of pictures that differ in one pixel of a hundred by one.
double Likeness(const sim::Frame& a, const sim::Frame& b, bool comparesChroma = false);

}  // namespace quality
