#pragma once

#include "simulator/player/frame.h"

namespace quality {

/// The similarity of two pictures as their peak signal-to-noise ratio (PSNR) in dB, for luma or chroma. Equal
/// pictures get 68 dB.
double Likeness(const sim::Frame& a, const sim::Frame& b, bool comparesChroma = false);

/// How visible the edges of coded 8 x 8 blocks are: the mean difference between neighbouring pixels across
/// such edges, minus that of all other neighbours.
double Blockiness(const sim::Frame& frame);

/// Measures pulsing: the largest change of fine detail from one picture of a film to the next, in percent.
/// Detail is measured relative to the correct picture, as a pan may reach more detailed parts of a
/// photograph.
class Pulse {
public:
    void Add(const sim::Frame& shown, const sim::Frame& truth);
    double Most() const { return 100 * most_; }

private:
    double last_ = 0, most_ = 0;
};

}  // namespace quality
