#pragma once

#include "simulator/player/frame.h"

namespace quality {

// Well-known filters that video players run on the CPU, for luma. The library's results are compared with
// theirs.

/// A frame of an interlaced film, with the ones before and after it.
struct Neighbours {
    const sim::Frame &past, &present, &next;
};
/// Deinterlaces one field as YADIF does: a missing pixel is interpolated along the direction of the best
/// matching edge, and limited by what the neighbouring fields show there.
sim::Frame FollowEdges(const Neighbours& pictures, bool isOdd);
/// Deinterlaces one field as BWDIF does: low vertical frequencies come from the field itself, high ones from
/// its neighbours in time.
sim::Frame SplitWaves(const Neighbours& pictures, bool isOdd);
/// Sharpens with an unsharp mask.
sim::Frame MaskUnsharp(sim::Frame frame);
/// Resizes with a Lanczos filter of three lobes.
sim::Frame Resample(const sim::Frame& frame, uint32_t width, uint32_t height);

// Ideal results of shrinking a picture, by two different measures.

/// Each new pixel is the mean of the pixels that it covers (a box filter). The sizes must divide evenly.
sim::Frame MeanLight(const sim::Frame& frame, uint32_t width, uint32_t height);
/// Keeps all frequencies that the smaller picture can represent, and none above (an ideal low-pass filter).
sim::Frame KeepWaves(const sim::Frame& frame, uint32_t width, uint32_t height);

}  // namespace quality
