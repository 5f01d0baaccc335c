#pragma once

#include "simulator/player/frame.h"

namespace quality {

// What players do to luma without a GPU.

/// An interlaced film's picture with those before and after it.
struct Neighbours {
    const sim::Frame &past, &present, &next;
};
/// A frame from one of the fields: each missing pixel lies on the edge that its surroundings show best, as
/// far as the fields around allow.
sim::Frame FollowEdges(const Neighbours& pictures, bool isOdd);
/// The same, but coarse detail comes from the field itself and fine detail from those around it.
sim::Frame SplitWaves(const Neighbours& pictures, bool isOdd);
/// Twice the difference between each pixel and its surroundings.
sim::Frame MaskUnsharp(sim::Frame frame);
/// By a wave that ends after three pixels on each side.
sim::Frame Resample(const sim::Frame& frame, uint32_t width, uint32_t height);

// The best that smaller pictures can be, without any filter.

/// Each new pixel has the mean light of the whole ones that it covers.
sim::Frame MeanLight(const sim::Frame& frame, uint32_t width, uint32_t height);
/// All waves that so few pixels can hold, and no shorter ones.
sim::Frame KeepWaves(const sim::Frame& frame, uint32_t width, uint32_t height);

}  // namespace quality
