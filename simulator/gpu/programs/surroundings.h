#pragma once

#include <array>
#include <cstdint>

#include "simulator/gpu/programs/byte_rows.h"

namespace sim {

/// How a picture looks as a whole.
struct Look {
    float softness = 0;  ///< hardly any for sharp ones, about 1 where a bell a pixel wide has gone over it
    float noise = 0;     ///< how far it goes up and down, in steps of 255
};
Look LookAt(const ByteRows& picture);

/// What softness took from pixels: parts of how they differ from the mean around, and of how that differs.
struct LostWeights {
    float nearest, further;
};
LostWeights RestoringWeights(float softness);

/// What lies next to some pixels of a row.
struct Surroundings {
    static constexpr uint32_t kMost = 4 * kSpan;  ///< pixels

    Surroundings(const ByteRows& picture, uint32_t x, uint32_t y, uint32_t count, const LostWeights& weights);

    std::array<uint8_t, kMost> least, most;
    std::array<float, kMost> lost;  ///< from each pixel
};

}  // namespace sim
