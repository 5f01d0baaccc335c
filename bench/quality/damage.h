#pragma once

#include <cstdint>

#include "simulator/player/frame.h"

namespace quality {

/// What cameras, tapes and encoders do to pictures.

/// Even lines of one picture, odd ones of another.
sim::Frame JoinFields(const sim::Frame& even, const sim::Frame& odd);
/// `seed` makes the noise of each picture its own.
sim::Frame AddNoise(sim::Frame frame, float sigma, uint32_t seed);
/// Blocks of 8 x 8 whose waves are rounded by the usual table for photographs, times `coarseness`.
sim::Frame CodeCoarsely(sim::Frame frame, float coarseness);
/// The same as broadcasters do it: where the lines of both fields don't fit, each field has blocks of its own.
sim::Frame CodeFields(sim::Frame frame, float coarseness);
/// By a bell of this width, in pixels.
sim::Frame Soften(sim::Frame frame, float sigma);
/// Leaves this many levels of luma.
sim::Frame DropLevels(sim::Frame frame, int levels);

}  // namespace quality
