#pragma once

#include <array>

namespace sim {

/// Samples or coefficients of an 8 x 8 block, row by row.
using Block = std::array<float, 64>;

/// The discrete cosine transform that JPEG and MPEG use, and its inverse.
Block Transform(const Block& samples);
Block InverseTransform(const Block& coefficients);

}  // namespace sim
