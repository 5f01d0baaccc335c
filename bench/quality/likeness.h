#pragma once

#include "simulator/player/frame.h"

namespace quality {

/// In dB, up to that of pictures that differ in one pixel of a hundred by one.
double Likeness(const sim::Frame& a, const sim::Frame& b, bool comparesChroma = false);

/// The mean difference between neighbours across the edges of coded blocks, less that of all others.
double Blockiness(const sim::Frame& frame);

/// How far pixels are from the mean of their neighbours.
double FineDetail(const sim::Frame& frame);

}  // namespace quality
