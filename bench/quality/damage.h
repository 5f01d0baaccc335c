#pragma once

#include <cstdint>

#include "simulator/player/frame.h"

namespace quality {

/// Degradations that cameras, tapes and encoders cause.

/// Interlaces two pictures: the even lines of one, the odd lines of the other.
sim::Frame JoinFields(const sim::Frame& even, const sim::Frame& odd);
/// Adds Gaussian noise to luma and chroma. Each `seed` gives another pattern.
sim::Frame AddNoise(sim::Frame frame, float sigma, uint32_t seed);
/// Compression artefacts as of JPEG: the DCT coefficients of 8 x 8 blocks are quantised with the standard
/// matrix, times `coarseness`.
sim::Frame CodeCoarsely(sim::Frame frame, float coarseness);
/// The same for interlaced pictures, as broadcasters encode them: where the two fields differ, their lines
/// are separated into blocks of their own.
sim::Frame CodeFields(sim::Frame frame, float coarseness);
/// Blurs with a Gaussian filter; `sigma` in pixels.
sim::Frame Soften(sim::Frame frame, float sigma);
/// Reduces the luma to this many levels, which gives visible contours in smooth areas.
sim::Frame DropLevels(sim::Frame frame, int levels);

}  // namespace quality
