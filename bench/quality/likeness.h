#pragma once

#include "simulator/player/frame.h"

namespace quality {

/// In dB, up to that of pictures that differ in one pixel of a hundred by one.
double Likeness(const sim::Frame& a, const sim::Frame& b, bool comparesChroma = false);

/// The mean difference between neighbours across the edges of coded blocks, less that of all others.
double Blockiness(const sim::Frame& frame);

/// By how much of the truth's fine detail comes or goes at most from one picture of a film to the next, in
/// percent. Photographs have more in some places than in others, so it is held against the truth's, not
/// against that of the picture before: noise that is left in it would make pulses seem smaller.
class Pulse {
public:
    void Add(const sim::Frame& shown, const sim::Frame& truth);
    double Most() const { return 100 * most_; }

private:
    double last_ = 0, most_ = 0;
};

}  // namespace quality
