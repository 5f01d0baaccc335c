#pragma once

#include <array>

namespace sim {

/// The cosine transform of blocks of 8 x 8 samples, and its inverse. Rows lie one after the other.
using Block = std::array<float, 64>;

Block Transform(const Block& samples);
Block InverseTransform(const Block& coefficients);

}  // namespace sim
