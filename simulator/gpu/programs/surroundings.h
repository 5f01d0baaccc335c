#pragma once

#include <array>
#include <cstdint>

#include "simulator/gpu/programs/byte_rows.h"

namespace sim {

/// How soft a picture is as a whole: 0 for sharp ones, about 1 where a bell a pixel wide has gone over it.
/// Things out of focus don't count as long as others are sharp.
float FindSoftness(const ByteRows& picture);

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
