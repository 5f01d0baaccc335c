#pragma once

#include <array>
#include <cstdint>

#include "simulator/gpu/programs/byte_rows.h"

namespace sim {

/// What lies around some pixels of a row.
class Surroundings {
public:
    static constexpr uint32_t kMost = 4 * kSpan;  ///< pixels

    struct Pixel {
        uint8_t least = 0;
        uint8_t most = 0;
        float difference = 0;  ///< of its neighbours to it
        /// From 0, where the picture is as fine as its pixels, to 1, where it could be sharper. Noise is
        /// fine.
        float softness = 0;
    };

    Surroundings(const ByteRows& picture, int64_t x, int64_t y, uint32_t count);

    const Pixel& operator[](uint32_t index) const { return pixels_[index]; }

private:
    std::array<Pixel, kMost> pixels_;
};

}  // namespace sim
